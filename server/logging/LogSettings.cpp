#include "server/logging/LogSettings.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VSyslogDestination.h"
#include "server/interfaces/ITervox.h"

void AddPaddedTopic(VReportMessageDestination& destination, int32_t topic, const wchar_t* name) {
  constexpr size_t kWidth = 4;
  std::wstring padded = name;
  padded.resize(std::max(padded.size(), kWidth), L' ');
  destination.AddTopic(topic, padded.c_str());
}

void ApplyLogSettings(VReportMessageDestination& destination, const KovelConfig& config) {
  static constexpr struct {
    KovelConfig::Flag KovelConfig::*isOn;
    int32_t topic;
    const wchar_t* name;
  } kTopics[] = {
      {&KovelConfig::LogTopicError, topic::kError, L"err"},
      {&KovelConfig::LogTopicWarning, topic::kWarning, L"warn"},
      {&KovelConfig::LogTopicInfo, topic::kInformation, L"info"},
      {&KovelConfig::LogTopicDebug, topic::kDebug, L"dbg"},
      {&KovelConfig::LogTopicConnection, topic::kConnection, L"conn"},
      {&KovelConfig::LogTopicAuthentication, topic::kAuthentication, L"auth"},
  };

  destination.ClearTopics();
  if (auto* syslog = dynamic_cast<VSyslogDestination*>(&destination)) {
    syslog->SetFacility(static_cast<int>(config.SyslogFacility.GetValue()));
  }
  for (const auto& [isOn, topic, name] : kTopics) {
    if (config.*isOn) AddPaddedTopic(destination, topic, name);
  }
  GetServer()->AddLogTopics(config, destination);
}

void ApplyLogSettings() {
  const auto config = GetServerConfig();
  const VReportMessageRouter& router = GetReportRouter();
  for (int i = 0; VReportMessageDestination* destination = router.GetDestination(i); ++i) {
    ApplyLogSettings(*destination, *config);
  }
}

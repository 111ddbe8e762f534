#include "Library/VUtils/log/VSyslogDestination.h"

#include <algorithm>

int GetSyslogSeverity(int32_t topic) {
  switch (topic) {
    case topic::kError:
      return LOG_ERR;
    case topic::kWarning:
      return LOG_WARNING;
    case topic::kInformation:
      return LOG_INFO;
    case topic::kDebug:
      return LOG_DEBUG;
    default:
      return LOG_NOTICE;
  }
}

std::wstring GetSyslogText(std::wstring text) {
  if (!text.empty()) std::replace(text.begin(), text.end() - 1, L'\n', L' ');
  return text;
}

void VSyslogDestination::WriteText(int32_t topic, const std::wstring& text) {
  const VString narrow(GetSyslogText(MakeRecordText(text, L"")).c_str());
  // Opened for each line, so that no descriptor is left to forked processes.
  openlog(identity_.c_str(), LOG_CONS | LOG_PID, facility_);
  syslog(GetSyslogSeverity(topic), "%s,%s", VString(GetTopicName(topic)).c_str(), narrow.c_str());
  closelog();
}

std::wstring VSyslogDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetSingleLineText();
}

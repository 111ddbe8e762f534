#include "Library/VUtils/log/VSyslogDestination.h"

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

void VSyslogDestination::WriteText(int32_t topic, const std::wstring& text) {
  VString narrow(text.c_str());
  narrow.Remove('\r');
  // Opened for each line, so that no descriptor is left to forked processes.
  openlog(identity_.c_str(), LOG_CONS | LOG_PID, facility_);
  syslog(GetSyslogSeverity(topic), "%s,%s", VString(GetTopicName(topic)).c_str(), narrow.c_str());
  closelog();
}

std::wstring VSyslogDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetSingleLineText();
}

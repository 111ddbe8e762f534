/*
 * Writes records to the local syslog service, each as the topic's name, a comma and the text in
 * one line. The two free functions, for severity and line form, serve the syslog server
 * destination as well.
 */
#include "Library/VUtils/log/VSyslogDestination.h"

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"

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
  // The last character is left alone: "a\nb\n" becomes "a b\n". An empty text has no end() - 1.
  if (!text.empty()) std::replace(text.begin(), text.end() - 1, L'\n', L' ');
  return text;
}

void VSyslogDestination::WriteText(int32_t topic, const std::wstring& text) {
  const std::wstring record =
      GetTopicName(topic) + (L',' + GetSyslogText(MakeRecordText(text, L"")));
  // The record is passed as an argument, since a percent sign in it would otherwise be read as a
  // format.
  syslog(facility_ | GetSyslogSeverity(topic), "%s", VWideToLocale(record).c_str());
}

std::wstring VSyslogDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetSingleLineText();
}

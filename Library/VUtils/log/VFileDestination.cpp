/*
 * Turns reports and events into lines of a plain log file. Both entry points meet in WriteText,
 * which drops topics that aren't listed, builds the record and leaves the file itself to WriteLine
 * of the base class.
 */
#include "Library/VUtils/log/VFileDestination.h"

#include "Library/VUtils/log/LineTime.h"

static VUnicodeString FormatTime(VTime time) {
  return time.Format(L"%H:%M:%S");
}
static VUnicodeString FormatDateAndTime(VTime time) {
  return time.Format(L"%Y-%m-%d %H:%M:%S");
}

void VFileDestination::ReportMessage(const IReportMessageParams& message) {
  WriteText(message.GetTopic(), GetRecordText(message));
}

void VFileDestination::LogEvent(const VLogEvent& event) {
  WriteText(event.GetTopic(), event.GetText());
}

void VFileDestination::WriteText(int32_t topic, std::wstring_view text) {
  if (!HasTopic(topic)) return;
  static thread_local LineTime times(FormatTime), datesAndTimes(FormatDateAndTime);
  // The same moment stamps the record and picks the file, so that a line logged around midnight
  // lands in the file of its own day.
  const VTime now = VTime::Now();
  std::wstring record((IsDaily() ? times : datesAndTimes).Get(now));
  record.append(L",").append(GetTopicName(topic)).append(L",");
  // The record gets its own line feed below; a second one would leave an empty line.
  if (text.ends_with(L'\n')) text.remove_suffix(1);
  WriteLine(now, record + MakeRecordText(text) + L'\n');
}

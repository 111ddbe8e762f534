#include "Library/VUtils/log/VFileDestination.h"

void VFileDestination::ReportMessage(const IReportMessageParams& message) {
  WriteText(message.GetTopic(), message.GetText());
}

void VFileDestination::LogEvent(const VLogEvent& event) {
  WriteText(event.GetTopic(), event.GetText());
}

void VFileDestination::WriteText(int32_t topic, std::wstring_view text) {
  if (!HasTopic(topic)) return;
  const VTime now = VTime::Now();
  std::wstring record(now.Format(IsDaily() ? L"%H:%M:%S" : L"%Y-%m-%d %H:%M:%S"));
  record.append(L",").append(GetTopicName(topic)).append(L",");
  if (text.ends_with(L'\n')) text.remove_suffix(1);
  WriteLine(now, record + MakeRecordText(text) + L'\n');
}

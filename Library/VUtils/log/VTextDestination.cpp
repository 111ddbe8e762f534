/*
 * Passes a report or log event as text to the subclass's WriteText if the destination has its
 * topic. In W3C format a report goes through ReportAsLogEvent, and GetReportText isn't asked.
 */
#include "Library/VUtils/log/VTextDestination.h"

#include "Library/VUtils/log/W3CLine.h"

void VTextDestination::ReportMessage(const IReportMessageParams& message) {
  if (!HasTopic(message.GetTopic())) return;
  if (w3cFormat_) return ReportAsLogEvent(message);
  WriteText(message.GetTopic(), GetReportText(message));
}

void VTextDestination::LogEvent(const VLogEvent& event) {
  if (!HasTopic(event.GetTopic())) return;
  WriteText(event.GetTopic(), w3cFormat_ ? FormatW3CLine(*this, event, false) : event.GetText());
}

std::wstring VTextDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetText();
}

/*
 * Writes log events as W3C lines. WriteLine gets the event's own time, the same one that
 * FormatW3CLine puts into the line.
 */
#include "Library/VUtils/log/VW3CFileDestination.h"

#include "Library/VUtils/log/W3CLine.h"

void VW3CFileDestination::ReportMessage(const IReportMessageParams& message) {
  if (HasTopic(message.GetTopic())) ReportAsLogEvent(message);
}

void VW3CFileDestination::LogEvent(const VLogEvent& event) {
  if (!HasTopic(event.GetTopic())) return;
  WriteLine(VTime::FromFileTime(event.GetTime()), FormatW3CLine(*this, event, true));
}

std::wstring VW3CFileDestination::GetHeader() const {
  return FormatW3CHeader();
}

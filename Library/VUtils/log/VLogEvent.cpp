/*
 * Holds the data of one log record and makes its text. GetText takes a report through
 * GetRecordText, which escapes line feeds in inserts, but returns a plain text unchanged.
 */
#include "Library/VUtils/log/VLogEvent.h"

#include <algorithm>
#include <utility>

std::wstring GetRecordText(const IReportMessageParams& message) {
  const auto& inserts = message.GetInserts();
  const auto isOneLine = [](const VUnicodeString& text) { return text.find(L'\n') == text.npos; };
  if (std::ranges::all_of(inserts, isOneLine)) return message.GetText();
  // The message is built anew from its number and module, so that line feeds of its own text stay
  // and only those in inserts are escaped.
  VReportMessageParams record(message.GetMessageId(), message.GetModule());
  // A copy, since Replace changes it and the caller's message must stay as it is.
  for (VUnicodeString text : inserts) {
    text.Replace(L"\n", L"\\n");
    record.AddInsert(text);
  }
  return record.GetText();
}

VLogEvent::VLogEvent() : time_(VGetSystemTimeAsFileTime()) {}

const VReportMessageParams* VLogEvent::GetReportMessage() const {
  return report_ ? &*report_ : nullptr;
}

void VLogEvent::SetReportMessage(const IReportMessageParams& message) {
  report_ = message.GetImplementation();
  messageText_.clear();
}

void VLogEvent::SetMessageText(std::wstring text) {
  report_.reset();
  messageText_ = std::move(text);
}

std::wstring VLogEvent::GetText() const {
  return report_ ? GetRecordText(*report_) : messageText_;
}

#include "Library/VUtils/log/VLogEvent.h"

#include <utility>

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
  return report_ ? report_->GetText() : messageText_;
}

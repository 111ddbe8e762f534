/*
 * Adds up the sizes of the records it lets through and, once the share is reached, refuses the
 * others until ten minutes have passed.
 */
#include "server/session/LogAllowance.h"

#include <utility>

#include "server/session/SessionMessages.h"

size_t LogAllowance::GetSize(const VLogEvent& event) {
  constexpr size_t kOtherColumns = 100;
  return kOtherColumns + event.GetText().size();
}

bool LogAllowance::Admits(const VLogEvent& event, const VUnicodeString& owner,
                          const std::function<void(const VReportMessageParams&)>& warn) {
  constexpr VFileTime kMinutes = 10;
  // Clears size and warning together, so that a new period can warn again.
  if (VGetElapsedSince(begin_) >= kMinutes * 60 * kFileTimeSecond) *this = LogAllowance(share_);
  // Compared before the addition: the record that crosses the share is still written.
  if (size_ < share_) {
    size_ += GetSize(event);
    return true;
  }
  if (!std::exchange(isUsedUp_, true)) {
    warn(VReportMessageParams(msg::LeavingRecordsOut).With(owner).With(std::to_string(kMinutes)));
  }
  return false;
}

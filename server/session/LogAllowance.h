#pragma once

#include <functional>

#include "Library/VUtils/log/VLogEvent.h"
#include "Library/VUtils/system/MonotonicClock.h"

// Keeps a client from filling the disk through the log: of the records that the client causes, a
// process writes at most `share` bytes in ten minutes, and leaves out the others.
class LogAllowance {
 public:
  explicit LogAllowance(size_t share) : share_(share) {}

  // Whether the record is to be written. `warn` is called once, with a message that further ones of
  // the user `owner` are left out.
  bool Admits(const VLogEvent& event, const VUnicodeString& owner,
              const std::function<void(const VReportMessageParams&)>& warn);
  static size_t GetSize(const VLogEvent& event);

 private:
  size_t share_;
  VFileTime begin_ = VGetMonotonicTime();
  size_t size_ = 0;
  bool isUsedUp_ = false;
};

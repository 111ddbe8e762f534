#include "Library/VUtils/system/Retry.h"

#include <unistd.h>

bool RetryPolicy::TryAgain() {
  constexpr int kQuickTries = 11;
  constexpr int kMostTries = 71;  // where the clock can't tell
  constexpr time_t kLongestWait = 300;
  constexpr unsigned kPause = 5;
  // A process that has a lease on the file, such as Samba, gives it back within milliseconds.
  constexpr useconds_t kFirstPause = 1000;

  const int error = errno;
  ++failures_;
  const time_t now = time(nullptr);
  const bool clockWorks = start_ != -1 && now != -1 && now >= start_;
  const bool again = clockWorks ? now - start_ <= kLongestWait : failures_ < kMostTries;
  if (again && failures_ >= kQuickTries) {
    sleep(kPause);
  } else if (again && error == EAGAIN) {
    usleep(kFirstPause << (failures_ - 1));
  }
  errno = error;
  return again;
}

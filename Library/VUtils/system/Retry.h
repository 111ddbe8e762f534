#pragma once

#include <cerrno>
#include <ctime>
#include <type_traits>

// How long a system call that fails for a passing reason is tried again: eleven times within a
// second, then every 5 seconds, until more than 300 seconds have gone by.
class RetryPolicy {
 public:
  // After each failed try. Sleeps when it is due; false when it is time to give up. Keeps errno.
  bool TryAgain();

 private:
  const time_t start_ = time(nullptr);
  int failures_ = 0;
};

inline bool IsTransientError(int error) {
  return error == EINTR || error == EAGAIN || error == ECONNREFUSED;
}
inline bool IsInterrupted(int error) {
  return error == EINTR;
}

// A failed system call answers -1, or null where it answers a pointer.
template <class Result>
bool HasFailed(Result result) {
  if constexpr (std::is_pointer_v<Result>) {
    return !result;
  } else {
    return result == -1;
  }
}

// Runs a system call under the policy:
//
//   const int descriptor = Retry([&] { return ::open(path, flags); });
//
// Its last result is the answer, with its errno; after a success errno is 0 as a rule.
template <class Call>
auto Retry(Call call, bool (*isTransient)(int error) = IsTransientError) {
  RetryPolicy policy;
  for (;;) {
    errno = 0;
    const auto result = call();
    if (!HasFailed(result) || !isTransient(errno) || !policy.TryAgain()) return result;
  }
}

// For calls that move data or wait for a lock: repeats those that a signal interrupted, without
// limit.
template <class Call>
auto RetryInterrupted(Call call) {
  for (;;) {
    const auto result = call();
    if (!HasFailed(result) || !IsInterrupted(errno)) return result;
  }
}

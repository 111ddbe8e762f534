#pragma once

#include <functional>

#include "Library/VUtils/loop/VTimerQueue.h"

// Calls a function once, after a time, unless it is cancelled or destroyed before. Until then it
// keeps what the function holds, and the function may set it anew.
class Deadline {
 public:
  Deadline() = default;  // by the process's timers
  explicit Deadline(VTimerQueue* timers)
      : ownTimers_(VUnknownPointer<VTimerQueue>::Retain(timers)) {}
  Deadline(const Deadline&) = delete;
  Deadline& operator=(const Deadline&) = delete;
  ~Deadline() { Cancel(); }

  // Where the process has no timers, it never expires.
  void Set(uint32_t seconds, std::function<void()> onExpiry);  // 0: never
  void SetMilliseconds(uint32_t milliseconds, std::function<void()> onExpiry);
  void Cancel();
  bool IsSet() const { return timer_ != nullptr; }

 private:
  class Timer;

  void Arm(int64_t delay, std::function<void()> onExpiry);

  const VUnknownPointer<VTimerQueue> ownTimers_ = {};
  VUnknownPointer<VTimerQueue> timers_;  // the queue that timer_ belongs to
  VTimerQueue::TimerEntry* timer_ = nullptr;
};

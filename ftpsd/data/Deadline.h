#pragma once

#include <functional>

#include "Library/VUtils/loop/VTimerQueue.h"

// Calls a function when a wait has lasted too long, unless it is cancelled or destroyed before.
class Deadline {
 public:
  Deadline() = default;
  Deadline(const Deadline&) = delete;
  Deadline& operator=(const Deadline&) = delete;
  ~Deadline() { Cancel(); }

  void Set(uint32_t seconds, std::function<void()> onExpiry);  // 0: never
  void SetMilliseconds(uint32_t milliseconds, std::function<void()> onExpiry);
  void Cancel();

 private:
  VTimerQueue::TimerEntry* timer_ = nullptr;
};

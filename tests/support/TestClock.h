#pragma once

#include "Library/VUtils/system/MonotonicClock.h"

// The time stands still where a test sets it, for delays too.
class TestClock {
 public:
  explicit TestClock(VFileTime now) {
    Set(now);
    timeOfDayAhead_ = 0;
    SetClockForTests([] { return now_ + timeOfDayAhead_; });
    SetMonotonicClockForTests([] { return now_; });
  }
  explicit TestClock(VTime now) : TestClock(now.GetFileTime()) {}
  ~TestClock() {
    SetClockForTests(nullptr);
    SetMonotonicClockForTests(nullptr);
  }
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void Set(VFileTime now) { now_ = now; }
  void Set(VTime now) { Set(now.GetFileTime()); }
  // As if an administrator set the clock: delays don't change.
  void SetTimeOfDayBack(VFileTime by) { timeOfDayAhead_ -= by; }

 private:
  static inline VFileTime now_, timeOfDayAhead_;
};

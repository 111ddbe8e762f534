#pragma once

#include "Library/VUtils/system/VTime.h"

// The time stands still where a test sets it.
class TestClock {
 public:
  explicit TestClock(VFileTime now) {
    Set(now);
    SetClockForTests([] { return now_; });
  }
  explicit TestClock(VTime now) : TestClock(now.GetFileTime()) {}
  ~TestClock() { SetClockForTests(nullptr); }
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void Set(VFileTime now) { now_ = now; }
  void Set(VTime now) { Set(now.GetFileTime()); }

 private:
  static inline VFileTime now_;
};

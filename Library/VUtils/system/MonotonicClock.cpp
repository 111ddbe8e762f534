/*
 * Gives the time for delays and time-outs: the time of day at the first call, plus what the steady
 * clock has counted since. An atomic pointer chooses the clock, so that a test can put its own
 * there.
 */
#include "Library/VUtils/system/MonotonicClock.h"

#include <atomic>
#include <chrono>

static VFileTime EvenClock() {
  using std::chrono::steady_clock;
  static const VFileTime startTime = VGetSystemTimeAsFileTime();
  static const steady_clock::time_point start = steady_clock::now();
  const std::chrono::nanoseconds elapsed = steady_clock::now() - start;
  // From nanoseconds to units of 100: 1500 become 15.
  return startTime + static_cast<VFileTime>(elapsed.count() / 100);
}

static std::atomic<VFileTime (*)()> monotonicClock = EvenClock;

VFileTime VGetMonotonicTime() {
  return monotonicClock.load(std::memory_order_relaxed)();
}

time_t VGetMonotonicSeconds() {
  return VFileTimeToTime(VGetMonotonicTime());
}

uint64_t VGetElapsedSince(VFileTime start) {
  return VFileTimeDifference(start, VGetMonotonicTime());
}

void SetMonotonicClockForTests(VFileTime (*clock)()) {
  monotonicClock = clock ? clock : EvenClock;
}

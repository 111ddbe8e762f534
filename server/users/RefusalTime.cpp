#include "server/users/RefusalTime.h"

#include <chrono>
#include <thread>

#include "Library/VUtils/system/MonotonicClock.h"

static VFileTime start = VGetMonotonicTime();

void refusal_time::Start() {
  start = VGetMonotonicTime();
}

void refusal_time::Await(uint64_t delay, uint64_t step) {
  const uint64_t elapsed = VGetElapsedSince(start);
  uint64_t end = delay;
  if (elapsed >= delay) end += ((elapsed - delay) / step + 1) * step;
  std::this_thread::sleep_for(std::chrono::nanoseconds(100 * (end - elapsed)));
}

#include "Library/VUtils/net/TransferRateMeter.h"

int32_t TransferRateMeter::Request(uint32_t bytesPerSecond, uint64_t bytes) {
  if (bytesPerSecond == 0) return 0;
  const VFileTime now = VGetSystemTimeAsFileTime();
  if (BeginsWindow(now, bytesPerSecond, bytes)) {
    *this = {};
    bytesPerSecond_ = bytesPerSecond;
    windowStart_ = lastRequest_ = nextExpected_ = now;
    counted_ = bytes;
    return 0;
  }

  lastRequest_ = nextExpected_ = now;
  const double seconds = static_cast<double>(now - windowStart_) / kFileTimeSecond;
  const double ahead = static_cast<double>(counted_ + bytes) - seconds * bytesPerSecond;
  const double wait = ahead / bytesPerSecond * 1000;
  if (wait >= 1) {
    // It comes back with a timer tick, which may be late. That time is no pause: it is the budget
    // that the request waits for.
    nextExpected_ += static_cast<VFileTime>(wait * kFileTimeMillisecond) + 2 * kFileTimeSecond;
    return static_cast<int32_t>(wait);
  }
  counted_ += bytes;
  return 0;
}

bool TransferRateMeter::BeginsWindow(VFileTime now, uint32_t bytesPerSecond, uint64_t bytes) const {
  if (bytesPerSecond != bytesPerSecond_ || now < lastRequest_) return true;
  if (now <= nextExpected_) return false;
  const uint64_t pause = (now - nextExpected_) / kFileTimeMillisecond;
  return bytes * 1000 / bytesPerSecond * 4 < pause;
}

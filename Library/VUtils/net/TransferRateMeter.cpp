/*
 * Lets time fill a byte budget and grants a request once the budget covers it. A rate of 0 means
 * no limit, and such requests are not counted.
 */
#include "Library/VUtils/net/TransferRateMeter.h"

#include <algorithm>
#include <cmath>

#include "Library/VUtils/system/MonotonicClock.h"

static constexpr double kIdleSecondsSaved = 0.2;
// The timer of a refused request may fire late. The transfer must not lose that time.
static constexpr double kLateSecondsSaved = 1.25;

int32_t TransferRateMeter::Request(uint32_t bytesPerSecond, uint64_t bytes) {
  if (bytesPerSecond == 0) return 0;
  const VFileTime now = VGetMonotonicTime();
  const double seconds =
      static_cast<double>(VFileTimeDifference(lastRequest_, now)) / kFileTimeSecond;
  lastRequest_ = now;
  // A refused request may save up its own size on top, or one larger than the cap would never be
  // granted.
  const double most = static_cast<double>(refused_) +
                      bytesPerSecond * (refused_ ? kLateSecondsSaved : kIdleSecondsSaved);
  budget_ = std::max(budget_, std::min(budget_ + seconds * bytesPerSecond, most));

  const double missing = static_cast<double>(bytes) - budget_;
  refused_ = missing > 0 ? bytes : 0;
  // Rounding up matters: 1 byte short at 3000 per second is 0.33 ms, and 0 would mean granted.
  if (missing > 0) return static_cast<int32_t>(std::ceil(missing * 1000 / bytesPerSecond));
  Count(bytes);
  return 0;
}

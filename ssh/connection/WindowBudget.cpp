/*
 * Grants a request at most an eighth of what is left of 256 MiB, or 64 KiB where that is more.
 */
#include "ssh/connection/WindowBudget.h"

#include <algorithm>

namespace SSH2 {

uint32_t WindowBudget::Take(uint32_t wanted) {
  constexpr uint64_t kMost = 256 << 20;
  constexpr uint64_t kSmallest = 64 << 10;  // two packets of the usual size
  // The min keeps the subtraction from wrapping, because the floor of 64 KiB can carry taken_ past
  // kMost.
  const uint64_t left = kMost - std::min(kMost, taken_);
  const uint64_t granted = std::min<uint64_t>(wanted, std::max(left / 8, kSmallest));
  taken_ += granted;
  return static_cast<uint32_t>(granted);
}

}  // namespace SSH2

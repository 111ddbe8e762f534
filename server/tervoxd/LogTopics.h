#pragma once

#include <cstdint>

// Topics that only the SSH daemon has.
namespace topic {
inline constexpr int32_t kSftp = 102;
inline constexpr int32_t kForward = 103;
}  // namespace topic

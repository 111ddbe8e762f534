#pragma once

#include <cstdint>

// Topics that only the SSH daemon writes.
namespace topic {
inline constexpr int32_t kSftp = 102;  // files, whatever the protocol that serves them
inline constexpr int32_t kForward = 103;
}  // namespace topic

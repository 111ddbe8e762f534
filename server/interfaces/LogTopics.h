#pragma once

#include <cstdint>

// Log topics that only the daemons have. In log lines, kFiles has the name of the daemon's
// protocol: «sftp», «ftps» or «https».
namespace topic {
inline constexpr int32_t kFiles = 102;
inline constexpr int32_t kForward = 103;
}  // namespace topic

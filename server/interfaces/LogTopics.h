#pragma once

#include <cstdint>

// Topics beside those of all programs. In log lines, kFiles has the name of the daemon's protocol:
// «sftp», «ftps» or «http».
namespace topic {
inline constexpr int32_t kFiles = 102;
inline constexpr int32_t kForward = 103;
}  // namespace topic

#pragma once

#include <cstdint>

// The topics of the daemons' protocols. Each daemon has its own name for 102.
namespace topic {
inline constexpr int32_t kSftp = 102;  // files, whatever the protocol that serves them
inline constexpr int32_t kForward = 103;
}  // namespace topic

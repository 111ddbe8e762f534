#pragma once

#include <algorithm>

#include "config/KovelConfig.h"

// The largest window of a session channel. A client can make the session hold this much unread
// input. 16 MiB keep a fast connection busy even if its round trip is long. With more, clients
// buffer data that they can't send yet, which makes them slower.
inline uint32_t GetInputWindow(const KovelConfig& config) {
  constexpr uint32_t kLargest = 16 << 20;
  return std::min(config.SessionChannelWindowSize.GetValue(), kLargest);
}

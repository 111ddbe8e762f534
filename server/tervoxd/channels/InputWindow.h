#pragma once

#include <algorithm>

#include "config/KovelConfig.h"

// The window of a session channel, whatever runs in it: a client can make the session hold this
// much unread input. 16 MiB keep long and fast lines full; with more, clients only buffer what they
// can't send yet, and are slower for it.
inline uint32_t GetInputWindow(const KovelConfig& config) {
  constexpr uint32_t kLargest = 16 << 20;
  return std::min(config.SessionChannelWindowSize.GetValue(), kLargest);
}

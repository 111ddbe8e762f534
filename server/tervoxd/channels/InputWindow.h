#pragma once

#include <algorithm>

#include "config/KovelConfig.h"

// The window of every session channel. A client can make the session hold this much unread input.
// 16 MiB keep a fast connection busy, however long its round trip; with more, clients only buffer
// what they can't send yet, and are slower for it.
inline uint32_t GetInputWindow(const KovelConfig& config) {
  constexpr uint32_t kLargest = 16 << 20;
  return std::min(config.SessionChannelWindowSize.GetValue(), kLargest);
}

#pragma once

#include <utility>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VTime.h"
#include "ssh/connection/IChannel.h"

namespace SSH2 {

// What a channel's user has taken of the peer's data and not yet given back to the window. It goes
// back in one message for more than half of a window: the peer seldom reads one, and goes on
// sending meanwhile. On a slow line it does so each second, as a sign of life.
class ConsumedData {
 public:
  void Add(size_t bytes) { bytes_ += bytes; }
  // Does nothing without a channel.
  void GiveBack(IChannel* channel, uint32_t window) {
    if (!channel || bytes_ == 0) return;
    const VFileTime now = VGetMonotonicTime();
    if (last_ == 0) last_ = now;
    if (bytes_ <= window / 2 && now - last_ < kFileTimeSecond) return;
    last_ = now;
    channel->AdjustWindow(static_cast<uint32_t>(std::exchange(bytes_, 0)));
  }

 private:
  size_t bytes_ = 0;
  VFileTime last_ = 0;
};

}  // namespace SSH2

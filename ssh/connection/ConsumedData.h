#pragma once

#include <utility>

#include "ssh/connection/IChannel.h"

namespace SSH2 {

// What a channel's user has taken of the peer's data and not yet given back to the window. It goes
// back in one message for more than half of a window: the peer seldom reads one, and goes on
// sending meanwhile.
class ConsumedData {
 public:
  void Add(size_t bytes) { bytes_ += bytes; }
  // Does nothing without a channel.
  void GiveBack(IChannel* channel, uint32_t window) {
    if (!channel || bytes_ <= window / 2) return;
    channel->AdjustWindow(static_cast<uint32_t>(std::exchange(bytes_, 0)));
  }

 private:
  size_t bytes_ = 0;
};

}  // namespace SSH2

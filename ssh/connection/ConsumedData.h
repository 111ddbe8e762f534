#pragma once

#include <utility>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VTime.h"
#include "ssh/connection/IChannel.h"

namespace SSH2 {

// Counts the bytes that a channel's sink has taken, until the peer may send as many more: once they
// are more than half the window, so that the peer gets few messages and never has to stop sending,
// or after a second, as a sign of life on a slow connection.
class ConsumedData {
 public:
  void Add(size_t bytes) { bytes_ += bytes; }
  // Does nothing without a channel.
  void EnlargeWindowIfDue(IChannel* channel, uint32_t window) {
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

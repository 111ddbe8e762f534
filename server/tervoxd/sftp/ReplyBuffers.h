#pragma once

#include <vector>

#include "ssh/packet/SSHPacket.h"

// Reuses the large packets that carry a download. Allocated for each reply, they make the heap grow
// and shrink all the time, at a page fault for every 4 KiB sent.
class ReplyBuffers {
 public:
  explicit ReplyBuffers(size_t capacity) : capacity_(capacity) {}

  // An empty packet with room for `size` bytes. It is free for reuse once the caller's references
  // are gone, unless it had to be larger than the capacity.
  SSH2::SSHPacketPointer Take(size_t size);
  void Trim();  // frees all but a few, for a session that goes idle

 private:
  const size_t capacity_;
  std::vector<SSH2::SSHPacketPointer> packets_;
};

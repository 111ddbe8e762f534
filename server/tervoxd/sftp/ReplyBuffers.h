#pragma once

#include <vector>

#include "ssh/packet/SSHPacket.h"

// Reuses the large packets that carry a download. If each reply allocated its own, the heap would
// grow and shrink all the time, at a page fault for every 4 KiB sent.
class ReplyBuffers {
 public:
  // `capacity` is that of each packet that is reused.
  explicit ReplyBuffers(size_t capacity) : capacity_(capacity) {}

  // An empty packet with room for `size` bytes. A large one is reused once the caller's references
  // are gone.
  SSH2::SSHPacketPointer Take(size_t size);
  void Trim();  // frees all but a few, for a session that goes idle

 private:
  const size_t capacity_;
  std::vector<SSH2::SSHPacketPointer> packets_;
};

#pragma once

#include <cstdint>
#include <span>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

namespace SSH2 {

// Received bytes that aren't consumed yet, in one block. The block grows only for a packet that is
// larger than it.
class ReceiveBuffer {
 public:
  // A read gets room for at least `readSize` bytes, and for all that is free.
  ReceiveBuffer(size_t readSize, size_t capacity)
      : readSize_(readSize), block_(MakeObject<VBasicBuffer>(capacity)) {}

  std::span<uint8_t> GetUnread() const { return {GetBytes() + begin_, end_ - begin_}; }
  void Consume(size_t bytes) { begin_ += bytes; }

  // Free room for the next read; the unread bytes may move for it. `packetSize` is the size of the
  // packet that they begin, or 0 if it isn't known yet.
  VUnknownPointer<IBuffer> GetRoom(size_t packetSize);
  void Add(size_t bytes) { end_ += bytes; }  // that were read into it

 private:
  uint8_t* GetBytes() const { return static_cast<uint8_t*>(block_->GetData()); }

  const size_t readSize_;
  VUnknownPointer<VBasicBuffer> block_;
  size_t begin_ = 0, end_ = 0;
};

}  // namespace SSH2

/*
 * Finds room for the next read behind the unread bytes, moving them to the front of the block, or
 * into a larger one, when the free end is too small.
 */
#include "ssh/transport/ReceiveBuffer.h"

#include <string.h>

#include <algorithm>

#include "Library/VUtils/packets/VBufferSlice.h"

namespace SSH2 {

VUnknownPointer<IBuffer> ReceiveBuffer::GetRoom(size_t packetSize) {
  const std::span<uint8_t> unread = GetUnread();
  // At least 1, so that the room is never empty. With 100 unread bytes of a packet of 300, 200 are
  // missing.
  const size_t missing = packetSize > unread.size() ? packetSize - unread.size() : 1;
  if (unread.empty() || block_->GetCapacity() - end_ < std::max(missing, readSize_)) {
    const auto old = block_;  // keeps the unread bytes until they are copied
    if (block_->GetCapacity() - unread.size() < missing) {
      block_ = MakeObject<VBasicBuffer>(unread.size() + missing);
    }
    if (!unread.empty()) memmove(GetBytes(), unread.data(), unread.size());
    begin_ = 0;
    end_ = unread.size();
  }
  return MakeObject<VBufferSlice>(block_.Get(), end_, block_->GetCapacity() - end_);
}

}  // namespace SSH2

#pragma once

#include <map>
#include <memory>

#include "Library/VUtils/net/ISocket.h"

// Hands out completed reads in the order in which they were issued, for a reader that keeps several
// outstanding on a source that may complete them in any order.
// No program uses this yet, only its tests.
class VBufferSequencer {
 public:
  struct BufferDesc {
    uint64_t sequenceNumber = 0;
    VUnknownPointer<IBuffer> buffer;
    SocketStatus status = 0;
  };

  // When the read is issued.
  void Assign(BufferDesc& read) { read.sequenceNumber = next_++; }
  // When it has completed.
  void Insert(std::unique_ptr<BufferDesc> read) {
    const uint64_t number = read->sequenceNumber;
    completed_.emplace(number, std::move(read));
  }
  bool HasNext() const { return completed_.contains(expected_); }
  // Null until the oldest read has completed.
  std::unique_ptr<BufferDesc> PopNext() {
    return HasNext() ? std::move(completed_.extract(expected_++).mapped()) : nullptr;
  }

 private:
  std::map<uint64_t, std::unique_ptr<BufferDesc>> completed_;
  uint64_t next_ = 0;
  uint64_t expected_ = 0;
};

/*
 * Splits a stream into length-prefixed records, copying only those that arrive in pieces. While
 * collected_ is empty, the record begins at the front of the caller's data; otherwise collected_
 * holds its beginning and data continues it. Next is Peek for the whole record followed by Take.
 */
#include "ssh/packet/FrameReader.h"

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

static constexpr size_t kLengthSize = 4;
static constexpr size_t kKeptCapacity = 256 * 1024;  // a larger buffer is freed after its record

FrameReader::FrameReader(uint32_t limit, Start start)
    : limit_(limit), skipsText_(start == Start::AfterText) {}

// The first `size` bytes of the record: in `data` if all of them lie there, otherwise collected.
// Empty until all have come.
SSHPacket::Bytes FrameReader::Gather(SSHPacket::Bytes& data, size_t size) {
  if (collected_.empty() && data.size() >= size) return data.first(size);
  // The inner min keeps the subtraction from wrapping: with 9 bytes collected and 4 wanted, 4 - 4
  // = 0 are taken.
  const size_t taken = std::min(size - std::min(size, collected_.size()), data.size());
  collected_.insert(collected_.end(), data.begin(), data.begin() + taken);
  data = data.subspan(taken);
  if (collected_.size() < size) return {};
  return SSHPacket::Bytes(collected_).first(size);
}

FrameReader::Result FrameReader::Peek(SSHPacket::Bytes& data, size_t size,
                                      SSHPacket::Bytes& start) {
  // Clearing waits until this call because the caller may still be reading the last record in
  // collected_.
  if (isDone_) {
    if (collected_.capacity() > kKeptCapacity) collected_ = {};
    collected_.clear();
    isDone_ = false;
  }
  if (skipsText_) {
    data = data.subspan(std::ranges::find(data, 0) - data.begin());
    if (data.empty()) return Result::NeedsMore;
    skipsText_ = false;
  }

  const SSHPacket::Bytes head = Gather(data, kLengthSize);
  if (head.empty()) return Result::NeedsMore;
  const auto length = LoadBig<uint32_t>(head.data());
  if (length > limit_) return Result::TooLong;
  // A head found in data was not removed, so this starts again at the length field; a collected
  // head is continued.
  start = Gather(data, std::min(size, kLengthSize + length));
  return start.empty() ? Result::NeedsMore : Result::Complete;
}

void FrameReader::Take(SSHPacket::Bytes& data, size_t size) {
  // Collected bytes have already left data, so only a record still lying there is skipped.
  if (collected_.empty()) {
    data = data.subspan(size);
  } else {
    isDone_ = true;
  }
}

FrameReader::Result FrameReader::Next(SSHPacket::Bytes& data, SSHPacket::Bytes& record) {
  SSHPacket::Bytes whole;
  const Result result = Peek(data, SIZE_MAX, whole);
  if (result != Result::Complete) return result;
  Take(data, whole.size());
  record = whole.subspan(kLengthSize);
  return result;
}

}  // namespace SSH2

#include "ssh/packet/FrameReader.h"

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

static constexpr size_t kLengthSize = 4;
static constexpr size_t kKeptCapacity = 256 * 1024;  // more is freed after the record that took it

FrameReader::FrameReader(uint32_t limit, Start start)
    : limit_(limit), skipsText_(start == Start::AfterText) {}

// Adds to what is collected until that has `size` bytes; false when `data` ends before.
bool FrameReader::Collect(SSHPacket::Bytes& data, size_t size) {
  const size_t taken = std::min(size - std::min(size, collected_.size()), data.size());
  collected_.insert(collected_.end(), data.begin(), data.begin() + taken);
  data = data.subspan(taken);
  return collected_.size() >= size;
}

FrameReader::Result FrameReader::Next(SSHPacket::Bytes& data, SSHPacket::Bytes& record) {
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

  // A record that is all there needs no copy.
  if (collected_.empty() && data.size() >= kLengthSize) {
    const uint32_t length = LoadBig<uint32_t>(data.data());
    if (length > limit_) return Result::TooLong;
    if (length <= data.size() - kLengthSize) {
      record = data.subspan(kLengthSize, length);
      data = data.subspan(kLengthSize + length);
      return Result::Complete;
    }
  }

  if (!Collect(data, kLengthSize)) return Result::NeedsMore;
  const uint32_t length = LoadBig<uint32_t>(collected_.data());
  if (length > limit_) return Result::TooLong;
  if (!Collect(data, kLengthSize + length)) return Result::NeedsMore;
  record = SSHPacket::Bytes(collected_).subspan(kLengthSize);
  isDone_ = true;
  return Result::Complete;
}

}  // namespace SSH2

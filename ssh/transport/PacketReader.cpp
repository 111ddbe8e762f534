#include "ssh/transport/PacketReader.h"

#include <string.h>

#include <cassert>
#include <utility>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

// RFC 4253 has each side take packets of up to kStandardPacketSize. Some peers send longer ones, so
// the connection ends only at packets that are more than this many times as long.
static constexpr size_t kTolerance = 8;
static constexpr size_t kLongestPayload = (kStandardPacketSize - kLengthSize) * kTolerance;
static constexpr size_t kLargestBlock = 16;

size_t PacketReader::GetLongestPacket() const {
  return kLengthSize + (kStandardPacketSize - kLengthSize - keys_.GetTagLength()) * kTolerance;
}

PacketReader::Result PacketReader::Read(std::span<uint8_t> received) {
  consumed_ = 0;
  if (discard_ > 0) return Discard(received.size());
  if (length_ == 0) {
    const Result result = keys_.IsLengthApart() ? ReadLength(received) : ReadFirstBlock(received);
    if (result == Result::Incomplete) return result;
    if (result != Result::Packet) return Fail(result, received.size());
  }
  if (received.size() < GetPacketSize()) return Result::Incomplete;

  if (!Open(received.data())) return Fail(Result::InvalidTag, received.size());
  consumed_ = GetPacketSize();
  packetSequence_ = sequence_++;
  return TakePayload(received.data());
}

PacketReader::Result PacketReader::ReadLength(std::span<uint8_t> received) {
  if (received.size() < kLengthSize) return Result::Incomplete;
  const size_t rest = keys_.cipher->DecryptLength(sequence_, received.data());
  if (rest == 0 || kLengthSize + rest > GetLongestPacket() ||
      rest % keys_.cipher->GetBlockSize() != 0) {
    return Result::InvalidLength;
  }
  length_ = kLengthSize + rest;
  return Result::Packet;
}

PacketReader::Result PacketReader::ReadFirstBlock(std::span<uint8_t> received) {
  const size_t size = keys_.cipher->GetBlockSize();
  if (received.size() < size) return Result::Incomplete;
  uint8_t block[kLargestBlock];
  assert(size >= kHeaderSize && size <= sizeof block);
  memcpy(block, received.data(), size);
  keys_.cipher->Decrypt(block, size);

  const size_t length = kLengthSize + LoadBig<uint32_t>(block);
  const size_t padding = block[kLengthSize];
  if (length > GetLongestPacket() || length % size != 0 || padding < kLeastPadding ||
      kHeaderSize + padding > length) {
    return Result::InvalidLength;
  }
  memcpy(received.data(), block, size);
  opened_ = size;
  length_ = length;
  return Result::Packet;
}

bool PacketReader::Open(uint8_t* packet) {
  const uint8_t* tag = packet + length_;
  if (keys_.IsAead()) return keys_.cipher->Open(sequence_, packet, length_, tag);
  if (keys_.mac->IsEncryptThenMac()) {
    if (!keys_.mac->Verify(sequence_, packet, length_, tag)) return false;
    keys_.cipher->Decrypt(packet + kLengthSize, length_ - kLengthSize);
    return true;
  }
  keys_.cipher->Decrypt(packet + opened_, length_ - opened_);
  return keys_.mac->Verify(sequence_, packet, length_, tag);
}

PacketReader::Result PacketReader::TakePayload(uint8_t* packet) {
  opened_ = 0;
  const size_t length = std::exchange(length_, 0);
  const size_t padding = packet[kLengthSize];
  if (padding < kLeastPadding || kHeaderSize + padding > length) return Result::InvalidPadding;

  StoreBig(header_, static_cast<uint32_t>(length - kLengthSize));
  header_[kLengthSize] = packet[kLengthSize];
  payload_ = {packet + kHeaderSize, length - kHeaderSize - padding};
  if (!decompressor_ || decompressor_->IsDelayed()) return Result::Packet;
  inflated_.clear();
  const bool isIntact = decompressor_->Inflate(payload_, kLongestPayload, inflated_);
  explicit_bzero(payload_.data(), payload_.size());  // it may hold a password
  if (!isIntact) return Result::InvalidCompression;
  payload_ = inflated_;
  return Result::Packet;
}

// An attacker who changes a packet of a CBC cipher could learn what a block of it says from the
// time and the kind of our answer. So with CBC all failures look alike, and show only when as many
// bytes have come as the longest packet has.
PacketReader::Result PacketReader::Fail(Result reason, size_t available) {
  packetSequence_ = sequence_;
  if (!keys_.cipher->IsCbc() || keys_.IsLengthApart()) return reason;
  discard_ = GetLongestPacket() + keys_.GetTagLength();
  return Discard(available);
}

PacketReader::Result PacketReader::Discard(size_t available) {
  consumed_ = available;
  if (available >= discard_) return Result::InvalidTag;
  discard_ -= available;
  return Result::Incomplete;
}

}  // namespace SSH2

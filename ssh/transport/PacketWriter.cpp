/*
 * Encodes one packet at a time, in two steps. Prepare compresses the payload if need be and tells
 * how many bytes the packet takes; Write then lays out header, payload, padding and tag in a
 * buffer with that much room. payloadLength_ and compressed_ carry the result from one to the
 * other, so Write must follow the Prepare of the same packet, with no change of keys between them.
 */
#include "ssh/transport/PacketWriter.h"

#include <string.h>

#include "CommonCrypto/RandomSource.h"
#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

// With padding, but without the tag.
static size_t GetPacketLength(size_t payloadLength, const PacketKeys& keys) {
  const size_t block = keys.cipher->GetBlockSize();
  // A length that stands apart isn't part of the blocks. With 16-byte blocks and a payload of 10,
  // 5 + 10 + 4 = 19 bytes round up to 32; with the length apart, 15 round up to 16, and the packet
  // has 20.
  const size_t apart = keys.IsLengthApart() ? kLengthSize : 0;
  const size_t least = kHeaderSize + payloadLength + kLeastPadding - apart;
  return (least + block - 1) / block * block + apart;
}

size_t PacketWriter::Prepare(const ISSHPacket& packet, size_t payloadLength) {
  compressed_.clear();
  payloadLength_ = payloadLength;
  if (compressor_ && !compressor_->IsDelayed() && !Compress(packet, payloadLength)) return 0;
  return GetPacketLength(payloadLength_ + packet.GetExtraPadding(), keys_) + keys_.GetTagLength();
}

bool PacketWriter::Compress(const ISSHPacket& packet, size_t payloadLength) {
  scratch_.resize(payloadLength);
  packet.CopyPayload(scratch_.data());
  const bool compressed = compressor_->Compress(scratch_, compressed_);
  explicit_bzero(scratch_.data(), scratch_.size());  // it may have held a password
  // Without the failed compressor a later packet, such as the DISCONNECT, can still be prepared.
  if (!compressed) compressor_.reset();
  payloadLength_ = compressed_.size();
  return compressed;
}

bool PacketWriter::Write(const ISSHPacket& packet, uint8_t* out) {
  const size_t length = GetPacketLength(payloadLength_ + packet.GetExtraPadding(), keys_);
  const size_t padding = length - kHeaderSize - payloadLength_;
  StoreBig(out, static_cast<uint32_t>(length - kLengthSize));
  out[kLengthSize] = static_cast<uint8_t>(padding);
  uint8_t* payload = out + kHeaderSize;
  if (compressed_.empty()) {
    packet.CopyPayload(payload);
  } else {
    memcpy(payload, compressed_.data(), payloadLength_);
    explicit_bzero(compressed_.data(), payloadLength_);
  }
  const auto random = GetRandomSource();
  if (!random || !random->GenerateBlock(payload + payloadLength_, padding)) return false;
  Protect(out, length);
  ++sequence_;
  return true;
}

// The order matters, as encryption happens in place: a MAC over the plain text has to be computed
// before Encrypt overwrites it, one over the ciphertext after.
void PacketWriter::Protect(uint8_t* packet, size_t length) {
  uint8_t* tag = packet + length;
  if (keys_.IsAead()) {
    keys_.cipher->Seal(sequence_, packet, length, tag);
  } else if (keys_.mac->IsEncryptThenMac()) {
    keys_.cipher->Encrypt(packet + kLengthSize, length - kLengthSize);
    keys_.mac->Compute(sequence_, packet, length, tag);
  } else {
    keys_.mac->Compute(sequence_, packet, length, tag);
    keys_.cipher->Encrypt(packet, length);
  }
}

}  // namespace SSH2

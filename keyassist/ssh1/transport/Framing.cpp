/*
 * Reads and writes SSH-1 packets: a length in clear, then padding, payload and CRC, encrypted
 * together. The reader checks the length, looks for the attack, decrypts, checks the CRC and
 * inflates; the writer works in the opposite direction.
 */
#include "keyassist/ssh1/transport/Framing.h"

#include <algorithm>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Crc32.h"
#include "keyassist/ssh1/transport/Deattack.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

static constexpr size_t kLengthSize = 4, kCrcSize = 4, kBlockSize = 8;
static constexpr size_t kLargestBody = 256 * 1024;  // also once it is inflated

static size_t GetPadding(uint64_t length) {
  // Gives 1 to 8 bytes, never 0: a length of 14 gets 2, one of 16 gets 8.
  return kBlockSize - length % kBlockSize;
}

PacketReader::Result PacketReader::Read(std::span<uint8_t> bytes) {
  size_ = 0;
  if (bytes.size() < kLengthSize) return Result::Incomplete;
  // Held in 64 bits, so that adding the padding to a length near the 32-bit limit can't wrap and
  // pass the check below.
  const uint64_t length = LoadBig<uint32_t>(bytes.data());
  const size_t padding = GetPadding(length);
  if (length <= kCrcSize || length + padding > kLargestBody) return Result::InvalidLength;
  size_ = kLengthSize + padding + length;
  if (bytes.size() < size_) return Result::Incomplete;

  const std::span<uint8_t> body = bytes.subspan(kLengthSize, padding + length);
  if (cipher_) {
    // Must look at the bytes as received, and Decrypt overwrites them in place.
    if (Deattack::Detect(body)) return Result::Attack;
    cipher_->Decrypt(body.data(), body.size());
  }
  const size_t covered = body.size() - kCrcSize;
  if (Crc32Update(body.data(), covered, 0) != LoadBig<uint32_t>(&body[covered])) {
    return Result::InvalidCrc;
  }
  // A view into the caller's bytes, or into inflated_ when compression is on, which the next
  // packet overwrites.
  payload_ = body.subspan(padding, length - kCrcSize);
  if (!decompressor_) return Result::Packet;
  inflated_.clear();
  if (!decompressor_->Inflate(payload_, kLargestBody, inflated_)) return Result::InvalidCompression;
  payload_ = inflated_;
  return Result::Packet;
}

bool PacketReader::EnableCompression() {
  decompressor_ = SSH2::CreateDecompressor("zlib");
  return decompressor_->Initialize();
}

uint32_t PacketWriter::Write(SSHPacket::Bytes payload, SSHPacket& out) {
  if (compressor_) {
    deflated_.clear();
    if (!compressor_->Compress(payload, deflated_)) return msg::CompressionError;
    payload = deflated_;
  }
  const size_t length = payload.size() + kCrcSize;
  const size_t padding = GetPadding(length), covered = padding + payload.size();
  out.PutUInt32(static_cast<uint32_t>(length));
  uint8_t* body = out.PutRoom(covered + kCrcSize);
  const auto random = GetRandomSource();
  if (!random || !random->GenerateBlock(body, padding)) return msg::RandomSourceFailed;
  std::ranges::copy(payload, body + padding);
  // The CRC covers padding and payload but not the length, and must be stored before encryption.
  StoreBig(body + covered, Crc32Update(body, covered, 0));
  if (cipher_) cipher_->Encrypt(body, covered + kCrcSize);
  return 0;
}

bool PacketWriter::EnableCompression(int level) {
  compressor_ = SSH2::CreateCompressor("zlib");
  return compressor_->Initialize(level);
}

}  // namespace SSH1

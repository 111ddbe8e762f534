// MD4 (RFC 1320), MD5 (RFC 1321) and SHA-1 (RFC 3174). All three chain 64-byte blocks, the last of
// them padded and closed by the message's length; they differ in how a block changes the chain and
// in their byte order. Only DigestContext.h uses them.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

struct Md4Rules {
  static constexpr size_t kWords = 4;
  static constexpr std::endian kOrder = std::endian::little;
  static void Compress(uint32_t chain[kWords], const uint8_t block[64]);
};

struct Md5Rules {
  static constexpr size_t kWords = 4;
  static constexpr std::endian kOrder = std::endian::little;
  static void Compress(uint32_t chain[kWords], const uint8_t block[64]);
};

struct Sha1Rules {
  static constexpr size_t kWords = 5;
  static constexpr std::endian kOrder = std::endian::big;
  static void Compress(uint32_t chain[kWords], const uint8_t block[64]);
};

template <typename Rules>
class BlockDigest {
 public:
  static constexpr size_t kSize = 4 * Rules::kWords;

  BlockDigest() { Reset(); }

  void Reset();
  void Update(const uint8_t* data, size_t length);

  // Writes the digest and starts over.
  void Final(uint8_t digest[kSize]);

 private:
  uint32_t chain_[Rules::kWords];
  uint64_t length_;    // of the message so far, in bytes
  uint8_t block_[64];  // its last `length_` % 64 bytes wait here
};

using Md4 = BlockDigest<Md4Rules>;
using Md5 = BlockDigest<Md5Rules>;
using Sha1 = BlockDigest<Sha1Rules>;

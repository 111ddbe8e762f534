/*
 * Computes MD4, MD5 and SHA-1 with one shared frame. BlockDigest collects the input into 64-byte
 * blocks, pads it and writes out the digest; its Rules supply the number of chain words, the byte
 * order and Compress, which mixes one block into the chain. length_ counts all bytes so far, and
 * its remainder modulo 64 tells how many wait in block_. Final ends with Reset, so the object is
 * ready for another message.
 */
#include "CommonCrypto/primitives/BlockDigest.h"

#include <string.h>

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"

template <typename Rules>
void BlockDigest<Rules>::Reset() {
  static constexpr uint32_t kStart[] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
  // The digests share these start values; one with four chain words leaves out the fifth.
  std::copy_n(kStart, Rules::kWords, chain_);
  length_ = 0;
  explicit_bzero(block_, sizeof block_);
}

template <typename Rules>
void BlockDigest<Rules>::Update(const uint8_t* data, size_t length) {
  // Without this, an empty update with a null pointer would reach memcpy.
  if (length == 0) return;
  const size_t waiting = length_ % sizeof block_;
  length_ += length;
  if (waiting > 0) {
    const size_t count = std::min(length, sizeof block_ - waiting);
    memcpy(block_ + waiting, data, count);
    data += count, length -= count;
    // The bytes are stored and the block isn't full yet. Going on would copy over the start of
    // block_.
    if (waiting + count < sizeof block_) return;
    Rules::Compress(chain_, block_);
  }
  for (; length >= sizeof block_; data += sizeof block_, length -= sizeof block_) {
    Rules::Compress(chain_, data);
  }
  memcpy(block_, data, length);
}

template <typename Rules>
void BlockDigest<Rules>::Final(uint8_t digest[kSize]) {
  static constexpr uint8_t kPadding[64] = {0x80};
  uint8_t bits[8];
  // The length must be taken before the padding goes through Update, which adds to length_.
  StoreWord<Rules::kOrder>(bits, length_ * 8);
  // Pads until 8 bytes are missing from a block. After 55 bytes, 0x80 alone is enough; after 56 it
  // takes 64 bytes, which is all of kPadding.
  Update(kPadding, 1 + (64 + 55 - length_ % 64) % 64);
  // These 8 bytes complete the block, so Update compresses it and the chain is final.
  Update(bits, sizeof bits);
  for (uint32_t word : chain_) {
    StoreWord<Rules::kOrder>(digest, word);
    digest += sizeof word;
  }
  Reset();
}

// The member functions are defined here and not in the header, so a digest with other rules needs
// its own line to be linked.
template class BlockDigest<Md4Rules>;
template class BlockDigest<Md5Rules>;
template class BlockDigest<Sha1Rules>;

namespace {

uint32_t Choose(uint32_t selector, uint32_t one, uint32_t zero) {
  // Takes the bits of `one` where `selector` has ones, and those of `zero` elsewhere: selector
  // 1100, one 1010 and zero 0110 give 1010.
  return zero ^ (selector & (one ^ zero));
}
uint32_t Majority(uint32_t x, uint32_t y, uint32_t z) {
  return (x & y) | (z & (x | y));
}
uint32_t Parity(uint32_t x, uint32_t y, uint32_t z) {
  return x ^ y ^ z;
}

}  // namespace

void Md4Rules::Compress(uint32_t chain[kWords], const uint8_t block[64]) {
  uint32_t a = chain[0], b = chain[1], c = chain[2], d = chain[3];
  // One round of 16 steps. `order` says which message word each step reads, and the four rotations
  // in `turns` repeat.
  const auto steps = [&](auto mix, uint32_t constant, const int(&order)[16], const int(&turns)[4]) {
    for (int i = 0; i < 16; ++i) {
      const uint32_t word = LoadLittle<uint32_t>(block + 4 * order[i]);
      const uint32_t next = std::rotl(a + mix(b, c, d) + word + constant, turns[i % 4]);
      a = d, d = c, c = b, b = next;
    }
  };
  steps(Choose, 0, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {3, 7, 11, 19});
  steps(Majority, 0x5a827999, {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
        {3, 5, 9, 13});
  steps(Parity, 0x6ed9eba1, {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}, {3, 9, 11, 15});
  // Adding the old chain makes the compression hard to run backwards, as the steps alone could be
  // undone.
  chain[0] += a, chain[1] += b, chain[2] += c, chain[3] += d;
}

void Md5Rules::Compress(uint32_t chain[kWords], const uint8_t block[64]) {
  // The whole part of 2^32 * |sin(n)| for n = 1 to 64.
  static constexpr uint32_t kSines[64] = {
      0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613,
      0xfd469501, 0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193,
      0xa679438e, 0x49b40821, 0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d,
      0x02441453, 0xd8a1e681, 0xe7d3fbc8, 0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed,
      0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a, 0xfffa3942, 0x8771f681, 0x6d9d6122,
      0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70, 0x289b7ec6, 0xeaa127fa,
      0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665, 0xf4292244,
      0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
      0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb,
      0xeb86d391,
  };
  uint32_t a = chain[0], b = chain[1], c = chain[2], d = chain[3];
  const uint32_t* sine = kSines;
  const auto steps = [&](auto mix, int first, int stride, const int(&turns)[4]) {
    for (int i = 0; i < 16; ++i) {
      // A start and a stride describe each round's order of words: 1 and 5 give 1, 6, 11, 0 and so
      // on. The strides are odd, so each round reads all 16 words once.
      const uint32_t word = LoadLittle<uint32_t>(block + 4 * ((first + stride * i) % 16));
      const uint32_t next = b + std::rotl(a + mix(b, c, d) + word + *sine++, turns[i % 4]);
      a = d, d = c, c = b, b = next;
    }
  };
  steps(Choose, 0, 1, {7, 12, 17, 22});
  // MD5's second round is Choose with the third argument as selector.
  steps([](uint32_t x, uint32_t y, uint32_t z) { return Choose(z, x, y); }, 1, 5, {5, 9, 14, 20});
  steps(Parity, 5, 3, {4, 11, 16, 23});
  steps([](uint32_t x, uint32_t y, uint32_t z) { return y ^ (x | ~z); }, 0, 7, {6, 10, 15, 21});
  chain[0] += a, chain[1] += b, chain[2] += c, chain[3] += d;
}

void Sha1Rules::Compress(uint32_t chain[kWords], const uint8_t block[64]) {
  uint32_t words[80];
  for (int i = 0; i < 16; ++i) words[i] = LoadBig<uint32_t>(block + 4 * i);
  // Each further word depends on words 3, 8, 14 and 16 places back, so they must be made in order.
  for (int i = 16; i < 80; ++i) {
    words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
  }

  uint32_t a = chain[0], b = chain[1], c = chain[2], d = chain[3], e = chain[4];
  // `word` runs on across the four calls of `steps`, 20 words in each, as `sine` does in MD5. The
  // calls can't be reordered.
  const uint32_t* word = words;
  const auto steps = [&](auto mix, uint32_t constant) {
    for (int i = 0; i < 20; ++i) {
      const uint32_t next = std::rotl(a, 5) + mix(b, c, d) + e + *word++ + constant;
      e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
  };
  steps(Choose, 0x5a827999);
  steps(Parity, 0x6ed9eba1);
  steps(Majority, 0x8f1bbcdc);
  steps(Parity, 0xca62c1d6);
  chain[0] += a, chain[1] += b, chain[2] += c, chain[3] += d, chain[4] += e;
}

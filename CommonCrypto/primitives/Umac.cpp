/*
 * Computes UMAC tags with three keyed hashes and an enciphered pad. Update cuts the message into
 * chunks and passes whole groups to HashGroups, which adds them to every stream's sum. EndChunk
 * folds finished sums into each stream's polynomial, and Final reduces the result to 4 bytes a
 * stream before AddPad covers the tag. A message that fits one chunk goes from its sum straight to
 * the last hash. The keys are derived once in the constructor, while the sums, chunkLength_ and
 * group_ carry one message from call to call.
 */
#include "CommonCrypto/primitives/Umac.h"

#include <string.h>

#include <algorithm>
#include <array>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace {

constexpr uint64_t kPrime36 = (uint64_t{1} << 36) - 5;
constexpr uint64_t kPrime64 = -uint64_t{59};

// Key material for one purpose, wiped at the end.
template <size_t kLength>
struct DerivedKey {
  DerivedKey(const Aes& cipher, uint8_t purpose) {
    for (size_t i = 0; i < kLength / 16; ++i) {
      // Byte 7 separates the purposes and byte 15 counts blocks from 1. kLength must be a multiple
      // of 16, or the tail would stay unset. The longest key here, 1072 bytes for four streams,
      // takes 67 blocks, so the counter fits its byte.
      const uint8_t block[16] = {0, 0, 0, 0, 0, 0, 0, purpose,
                                 0, 0, 0, 0, 0, 0, 0, static_cast<uint8_t>(i + 1)};
      cipher.EncryptBlock(block, bytes + 16 * i);
    }
  }
  ~DerivedKey() { explicit_bzero(bytes, sizeof bytes); }

  uint8_t bytes[kLength];
};

// sum * key + value, modulo 2^64 - 59.
uint64_t PolynomialStep(uint64_t sum, uint64_t key, uint64_t value) {
  using Wide = unsigned __int128;
  Wide result = Wide{sum} * key + value;
  // 2^64 is 59 modulo the prime, so the high half folds back in as 59 times itself. After the
  // first pass the high half is at most 59, and after the second a single subtraction is enough.
  for (int i = 0; i < 2; ++i) result = (result >> 64) * 59 + static_cast<uint64_t>(result);
  return static_cast<uint64_t>(result >= kPrime64 ? result - kPrime64 : result);
}

}  // namespace

template <size_t kStreams>
Umac<kStreams>::Umac(const uint8_t key[16]) : padCipher_(DerivedKey<16>(Aes({key, 16}), 0).bytes) {
  const Aes cipher({key, 16});
  const DerivedKey<sizeof hashKey_> hashKey(cipher, 1);
  for (size_t i = 0; i < std::size(hashKey_); ++i) {
    hashKey_[i] = LoadBig<uint32_t>(hashKey.bytes + 4 * i);
  }
  const DerivedKey<32 * kStreams> polynomialKeys(cipher, 2);
  const DerivedKey<64 * kStreams> productKeys(cipher, 3);
  const DerivedKey<16> translations(cipher, 4);
  for (size_t i = 0; i < kStreams; ++i) {
    Stream& stream = streams_[i];
    // The keys lie 24 bytes apart, of which 8 are read. The mask clears the top 7 bits of each
    // 32-bit half.
    stream.polynomialKey = LoadBig<uint64_t>(polynomialKeys.bytes + 24 * i) & 0x01ffffff01ffffff;
    for (size_t part = 0; part < 4; ++part) {
      stream.productKeys[part] =
          LoadBig<uint64_t>(productKeys.bytes + 64 * i + 32 + 8 * part) % kPrime36;
    }
    stream.translation = LoadBig<uint32_t>(translations.bytes + 4 * i);
  }
  // pad_ must match padNonce_ from the start, because AddPad skips the cipher while the nonce
  // block stays the same.
  padCipher_.EncryptBlock(padNonce_, pad_);
  Reset();
}

template <size_t kStreams>
Umac<kStreams>::~Umac() {
  explicit_bzero(hashKey_, sizeof hashKey_);
  explicit_bzero(streams_, sizeof streams_);
  explicit_bzero(pad_, sizeof pad_);
}

template <size_t kStreams>
void Umac<kStreams>::Reset() {
  for (Stream& stream : streams_) stream.sum = 0, stream.polynomial = 1;
  chunkLength_ = 0;
  hasEarlierChunks_ = false;
}

template <size_t kStreams>
void Umac<kStreams>::Update(const uint8_t* data, size_t length) {
  while (length > 0) {
    // Not before more data comes: a message of a single chunk has no polynomial.
    if (chunkLength_ == kChunk) EndChunk();

    const size_t waiting = chunkLength_ % kGroup;
    size_t count = std::min(length, kChunk - chunkLength_);
    if (waiting == 0 && count >= kGroup) {
      count -= count % kGroup;
      HashGroups(data, count, chunkLength_);
    } else {
      // Fills up the waiting group first. With 18 bytes waiting and 20 arriving, 14 complete the
      // group and the next round stores the other 6.
      count = std::min(count, kGroup - waiting);
      memcpy(group_ + waiting, data, count);
      if (waiting + count == kGroup) HashGroups(group_, kGroup, chunkLength_ - waiting);
    }
    chunkLength_ += count, data += count, length -= count;
  }
}

template <size_t kStreams>
void Umac<kStreams>::Final(uint8_t tag[kSize], const uint8_t nonce[8]) {
  const size_t waiting = chunkLength_ % kGroup;
  // An empty message still hashes one group of zeros. The padding isn't counted in the length.
  if (waiting > 0 || chunkLength_ == 0) {
    memset(group_ + waiting, 0, kGroup - waiting);
    HashGroups(group_, kGroup, chunkLength_ - waiting);
  }
  // Both values are read before EndChunk, which sets the flag and clears the length. A message of
  // 1024 bytes has no earlier chunk; one of 1025 has, so its last byte enters the polynomial as a
  // chunk.
  const bool isPolynomial = hasEarlierChunks_;
  const uint64_t bits = 8 * chunkLength_;
  if (isPolynomial) EndChunk();

  for (size_t i = 0; i < kStreams; ++i) {
    const Stream& stream = streams_[i];
    const uint64_t value = isPolynomial ? stream.polynomial : stream.sum + bits;
    uint64_t product = 0;
    for (int part = 0; part < 4; ++part) {
      // Four products of 16 by 36 bits stay below 2^54, so the sum can't overflow.
      product += (value >> (48 - 16 * part) & 0xffff) * stream.productKeys[part];
    }
    StoreBig(tag + 4 * i, static_cast<uint32_t>(product % kPrime36) ^ stream.translation);
  }
  AddPad(tag, nonce);
  Reset();
}

// Adds whole groups that stand at `offset` of the chunk. Each word of the message is read once for
// all streams.
template <size_t kStreams>
void Umac<kStreams>::HashGroups(const uint8_t* data, size_t length, size_t offset) {
  uint64_t sums[kStreams] = {};
  // The key position follows the offset in the chunk. At offset 992 the fourth stream reads words
  // 260 to 267, the last ones of hashKey_.
  const uint32_t* key = hashKey_ + offset / 4;
  for (; length > 0; data += kGroup, length -= kGroup, key += kGroup / 4) {
    uint32_t words[8];
    for (int i = 0; i < 8; ++i) words[i] = LoadLittle<uint32_t>(data + 4 * i);
    for (size_t stream = 0; stream < kStreams; ++stream) {
      const uint32_t* k = key + 4 * stream;
      for (int i = 0; i < 4; ++i) {
        // The additions must wrap at 32 bits before the product widens to 64.
        sums[stream] += uint64_t{words[i] + k[i]} * (words[i + 4] + k[i + 4]);
      }
    }
  }
  for (size_t i = 0; i < kStreams; ++i) streams_[i].sum += sums[i];
}

template <size_t kStreams>
void Umac<kStreams>::EndChunk() {
  for (Stream& stream : streams_) {
    uint64_t value = stream.sum + 8 * chunkLength_;
    // Values that the prime might not hold go in as two steps.
    if (value >> 32 == 0xffffffff) {
      // The extra step marks the detour, and taking off 59 brings the value below the prime: 2^64
      // - 1 becomes 2^64 - 60.
      stream.polynomial = PolynomialStep(stream.polynomial, stream.polynomialKey, kPrime64 - 1);
      value -= 59;
    }
    stream.polynomial = PolynomialStep(stream.polynomial, stream.polynomialKey, value);
    stream.sum = 0;
  }
  chunkLength_ = 0;
  hasEarlierChunks_ = true;
}

// A short tag takes a part of the enciphered nonce, so that consecutive nonces share one block.
template <size_t kStreams>
void Umac<kStreams>::AddPad(uint8_t tag[kSize], const uint8_t nonce[8]) {
  constexpr size_t kParts = sizeof pad_ / kSize;
  const size_t part = nonce[7] % kParts;
  uint8_t shared[8];
  memcpy(shared, nonce, sizeof shared);
  // For 8-byte tags, nonces ending in 6 and 7 both encipher 6 and take the first and second half
  // of the pad. Tags of 16 bytes have a single part, so nothing is subtracted.
  shared[7] -= part;
  if (memcmp(shared, padNonce_, sizeof shared) != 0) {
    memcpy(padNonce_, shared, sizeof shared);
    padCipher_.EncryptBlock(padNonce_, pad_);
  }
  for (size_t i = 0; i < kSize; ++i) tag[i] ^= pad_[kSize * part + i];
}

// The member bodies are in this file only, so another stream count needs its own line here to
// link.
template class Umac<2>;
template class Umac<4>;

// The message authentication code UMAC (RFC 4418) over AES-128, for messages of up to 16 MiB. Every
// message under one key needs a nonce of its own.

#pragma once

#include <cstddef>
#include <cstdint>

#include "CommonCrypto/primitives/Aes.h"

// Each stream hashes the whole message with its own part of the key and gives 4 bytes of the tag.
template <size_t kStreams>
class Umac {
 public:
  static constexpr size_t kSize = 4 * kStreams;

  explicit Umac(const uint8_t key[16]);
  ~Umac();

  // Begins another message; the key stays.
  void Reset();
  void Update(const uint8_t* data, size_t length);

  // Writes the tag and begins another message.
  void Final(uint8_t tag[kSize], const uint8_t nonce[8]);

 private:
  static constexpr size_t kChunk = 1024;  // the bytes that one pass of the first hash takes
  static constexpr size_t kGroup = 32;    // the bytes that it takes at a time

  struct Stream {
    uint64_t sum;  // the first hash, over the current chunk
    uint64_t polynomial;
    uint64_t polynomialKey;
    uint64_t productKeys[4];
    uint32_t translation;
  };

  void HashGroups(const uint8_t* data, size_t length, size_t offset);
  void EndChunk();
  void AddPad(uint8_t tag[kSize], const uint8_t nonce[8]);

  uint32_t hashKey_[kChunk / 4 + 4 * (kStreams - 1)];  // each stream starts 4 words further on
  Stream streams_[kStreams];
  size_t chunkLength_;     // bytes of the current chunk, those in `group_` included
  bool hasEarlierChunks_;  // and their hashes are in the polynomials
  uint8_t group_[kGroup];

  Aes padCipher_;
  uint8_t padNonce_[16] = {};
  uint8_t pad_[16];  // `padNonce_`, enciphered
};

using Umac64 = Umac<2>;
using Umac128 = Umac<4>;

// AES with a 128-bit key, encryption only: what UMAC needs of it.

#pragma once

#include <cstdint>

class Aes128 {
 public:
  explicit Aes128(const uint8_t key[16]);
  ~Aes128();

  // `in` and `out` may be the same block.
  void EncryptBlock(const uint8_t in[16], uint8_t out[16]) const;

 private:
  static constexpr int kRounds = 10;

  uint32_t schedule_[4 * (kRounds + 1)];
};

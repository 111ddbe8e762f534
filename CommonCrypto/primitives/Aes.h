// The block cipher AES (FIPS 197).

#pragma once

#include <cstdint>
#include <span>

class Aes {
 public:
  // The processor's instructions take the same time for all data. Tables are indexed by secret
  // bytes, so they serve only where there are no such instructions.
  enum class Engine { Instructions, Tables };
  static Engine GetBestEngine();

  explicit Aes(std::span<const uint8_t> key, Engine engine = GetBestEngine());
  ~Aes();

  // False unless the key had 16, 24 or 32 bytes. Nothing else may be called then.
  explicit operator bool() const { return rounds_ != 0; }

  // `in` and `out` may be the same block.
  void EncryptBlock(const uint8_t in[16], uint8_t out[16]) const;
  void DecryptBlock(const uint8_t in[16], uint8_t out[16]) const;  // no program calls this yet

 private:
  static constexpr int kMostRounds = 14;

  const Engine engine_;
  int rounds_ = 0;
  uint8_t schedule_[kMostRounds + 1][16];
};

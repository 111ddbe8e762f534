#pragma once

#include <cstddef>
#include <cstdint>

// SHA-512 of FIPS 180-4, for Ed25519. What was hashed is wiped when the object goes.
class Sha512 {
 public:
  Sha512() { Start(); }
  ~Sha512();

  void Update(const void* data, size_t size);

  // Writes the digest and starts anew.
  void Final(uint8_t out[64]);

 private:
  static constexpr size_t kBlockSize = 128;

  void Start();
  void Compress(const uint8_t* blocks, size_t count);

  uint64_t state_[8];
  uint64_t length_;  // in bytes; the block in progress holds length_ % kBlockSize of them
  uint8_t block_[kBlockSize];
};

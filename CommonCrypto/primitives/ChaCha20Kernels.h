// The block function of ChaCha20, once for each width of vector register.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct ChaCha20Kernel {
  size_t batch;  // bytes made at a time, a multiple of the block size

  // XORs `length` bytes, a multiple of `batch`, and advances the counter in `input`. Its carry runs
  // on into the nonce.
  void (*crypt)(uint32_t input[16], const uint8_t* in, uint8_t* out, size_t length);
};

// Those that this processor can run: the fastest first, last the one that makes a single block.
std::span<const ChaCha20Kernel> ChaCha20Kernels();

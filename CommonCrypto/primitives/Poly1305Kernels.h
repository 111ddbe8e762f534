// The block function of Poly1305 for long texts, once for each width of vector register.

#pragma once

#include <span>

#include "CommonCrypto/primitives/Poly1305.h"

struct Poly1305Kernel {
  size_t batch;  // bytes taken at a time, a multiple of the block size

  // Adds `length` bytes, a multiple of `batch` and not 0, to the state's accumulator.
  void (*absorb)(Poly1305State& state, const uint8_t* data, size_t length);
};

// Those that this processor can run, the fastest first. There may be none.
std::span<const Poly1305Kernel> Poly1305Kernels();

#pragma once

#include <cstdint>

// Scalars of edwards25519: numbers modulo the order of its base point,
// L = 2^252 + 27742317777372353535851937790883648493, little-endian. Reducing takes constant time.

// s = s mod L: 64 bytes go in, the result is in the first 32.
void ScReduce(uint8_t s[64]);

// s = (a * b + c) mod L, for any 32-byte values.
void ScMulAdd(uint8_t s[32], const uint8_t a[32], const uint8_t b[32], const uint8_t c[32]);

// Whether s is below L. For public values.
bool ScIsReduced(const uint8_t s[32]);

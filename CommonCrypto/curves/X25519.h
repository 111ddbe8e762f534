#pragma once

#include <cstdint>

// The X25519 function of RFC 7748. Both operations take constant time, clamp a copy of the scalar
// and leave the caller's alone.

// out = scalar * u. False when the result is all zeros: then u was a point of low order, the
// "secret" is known to everybody, and a key exchange must refuse it.
[[nodiscard]] bool X25519ScalarMult(uint8_t out[32], const uint8_t scalar[32], const uint8_t u[32]);

// The public value of a private one: the same as X25519ScalarMult with u = 9, several times faster.
void X25519PublicValue(uint8_t out[32], const uint8_t scalar[32]);

#pragma once

#include <cstdint>

#include "CommonCrypto/curves/FieldElement.h"

// The group of edwards25519, -x^2 + y^2 = 1 + d x^2 y^2, as RFC 8032 uses it. Scalars are 32 bytes,
// little-endian; points are encoded as the RFC does: y, with the lowest bit of x in bit 255.

// x = X / Z, y = Y / Z.
struct GroupElementP2 {
  FieldElement X, Y, Z;
};

// Extended by T = XY / Z, which additions need.
struct GroupElementP3 : GroupElementP2 {
  FieldElement T;
};

// a * B for the base point B in constant time; a is below 2^255.
GroupElementP3 GeScalarMultBase(const uint8_t a[32]);

// a * A + b * B for scalars below 2^253. Its time tells the inputs: for public values only.
GroupElementP2 GeDoubleScalarMultVartime(const uint8_t a[32], const GroupElementP3& A,
                                         const uint8_t b[32]);

// Decodes P and sets `out` to -P. Answers false when no point has this encoding. For public values.
bool GeFromBytesNegateVartime(GroupElementP3& out, const uint8_t encoded[32]);

void GeToBytes(uint8_t encoded[32], const GroupElementP2& point);

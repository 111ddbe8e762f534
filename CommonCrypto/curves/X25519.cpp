#include "CommonCrypto/curves/X25519.h"

#include <string.h>

#include "CommonCrypto/curves/Edwards25519.h"
#include "CommonCrypto/curves/FieldElement.h"

namespace {

void CopyClamped(uint8_t copy[32], const uint8_t scalar[32]) {
  memcpy(copy, scalar, 32);
  copy[0] &= 248;
  copy[31] = (copy[31] & 127) | 64;
}

}  // namespace

bool X25519ScalarMult(uint8_t out[32], const uint8_t scalar[32], const uint8_t u[32]) {
  uint8_t k[32];
  CopyClamped(k, scalar);

  // The Montgomery ladder: (x2 : z2) and (x3 : z3) always differ by the point u.
  const FieldElement x1 = FieldElement::FromBytes(u);
  struct {
    FieldElement x2 = 1, z2 = 0, x3, z3 = 1;
  } p;
  p.x3 = x1;
  uint64_t previous = 0;
  for (int bit = 254; bit >= 0; --bit) {
    const uint64_t current = (k[bit / 8] >> (bit % 8)) & 1;
    const uint64_t swap = MaskFromBit(current ^ previous);
    previous = current;
    SwapIf(swap, p.x2, p.x3);
    SwapIf(swap, p.z2, p.z3);

    const FieldElement sum = p.x2 + p.z2, difference = p.x2 - p.z2;
    const FieldElement da = (p.x3 - p.z3) * sum, cb = (p.x3 + p.z3) * difference;
    const FieldElement aa = Square(sum), bb = Square(difference);
    const FieldElement e = aa - bb;
    p.x3 = Square(da + cb);
    p.z3 = x1 * Square(da - cb);
    p.x2 = aa * bb;
    p.z2 = e * (aa + TimesSmall(e, 121665));
  }
  // The lowest bit of a clamped scalar is 0, so nothing is left to swap back.
  (p.x2 * Invert(p.z2)).ToBytes(out);
  explicit_bzero(k, sizeof k);
  explicit_bzero(&p, sizeof p);

  uint32_t bits = 0;
  for (int i = 0; i < 32; ++i) bits |= out[i];
  return !((bits - 1) >> 31);  // without a branch
}

void X25519PublicValue(uint8_t out[32], const uint8_t scalar[32]) {
  uint8_t k[32];
  CopyClamped(k, scalar);
  // u = 9 is the base point of edwards25519, for which there is a table; u = (1 + y) / (1 - y).
  GroupElementP3 point = GeScalarMultBase(k);
  ((point.Z + point.Y) * Invert(point.Z - point.Y)).ToBytes(out);
  explicit_bzero(k, sizeof k);
  explicit_bzero(&point, sizeof point);
}

#pragma once

#include <cstdint>

// Arithmetic modulo p = 2^255 - 19, the field of Curve25519 and edwards25519. Nothing here branches
// on a value or uses one as an index. What is constexpr also makes the tables of the curve, while
// compiling.
//
// A number is held in five limbs of 51 bits with room to spare, so sums and differences carry
// nothing. In units of 2^51: products and squares have limbs of little more than 1; a sum adds the
// bounds of its terms; a difference adds 4 to the bound of the left one, and the right one must be
// below 4; factors must be below 8. The formulas of the curve keep to that without a reduction.
struct FieldElement {
  uint64_t limb[5] = {};

  constexpr FieldElement() = default;
  constexpr FieldElement(uint32_t small) : limb{small} {}
  constexpr FieldElement(uint64_t l0, uint64_t l1, uint64_t l2, uint64_t l3, uint64_t l4)
      : limb{l0, l1, l2, l3, l4} {}

  // Takes any 32 bytes, little-endian; bit 255 is ignored, and values from p on are reduced.
  static constexpr FieldElement FromBytes(const uint8_t bytes[32]);

  // Writes the one encoding below p.
  constexpr void ToBytes(uint8_t bytes[32]) const;
};

namespace curve25519 {

using uint128 = unsigned __int128;

inline constexpr uint64_t kMask = (uint64_t{1} << 51) - 1;

// Brings five sums of products back to limbs of 51 bits; what leaves at the top returns 19-fold.
[[gnu::always_inline]] constexpr FieldElement Carry(uint128 r0, uint128 r1, uint128 r2, uint128 r3,
                                                    uint128 r4) {
  r1 += static_cast<uint64_t>(r0 >> 51);
  r2 += static_cast<uint64_t>(r1 >> 51);
  r3 += static_cast<uint64_t>(r2 >> 51);
  r4 += static_cast<uint64_t>(r3 >> 51);
  const uint64_t l0 = (static_cast<uint64_t>(r0) & kMask) + 19 * static_cast<uint64_t>(r4 >> 51);
  return {l0 & kMask, (static_cast<uint64_t>(r1) & kMask) + (l0 >> 51),
          static_cast<uint64_t>(r2) & kMask, static_cast<uint64_t>(r3) & kMask,
          static_cast<uint64_t>(r4) & kMask};
}

constexpr uint64_t Load64(const uint8_t* bytes) {
  uint64_t value = 0;
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) value |= uint64_t{bytes[i]} << (8 * i);
  return value;
}

constexpr void Store64(uint8_t* bytes, uint64_t value) {
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) bytes[i] = static_cast<uint8_t>(value >> (8 * i));
}

}  // namespace curve25519

constexpr FieldElement operator+(const FieldElement& f, const FieldElement& g) {
  return {f.limb[0] + g.limb[0], f.limb[1] + g.limb[1], f.limb[2] + g.limb[2],
          f.limb[3] + g.limb[3], f.limb[4] + g.limb[4]};
}

// Adds 4p first, so that no limb goes below zero.
constexpr FieldElement operator-(const FieldElement& f, const FieldElement& g) {
  constexpr uint64_t kLow = 4 * (curve25519::kMask - 18);
  constexpr uint64_t kOther = 4 * curve25519::kMask;
  return {f.limb[0] + kLow - g.limb[0], f.limb[1] + kOther - g.limb[1],
          f.limb[2] + kOther - g.limb[2], f.limb[3] + kOther - g.limb[3],
          f.limb[4] + kOther - g.limb[4]};
}

constexpr FieldElement operator-(const FieldElement& f) {
  return FieldElement{} - f;
}

[[gnu::always_inline]] constexpr FieldElement operator*(const FieldElement& f,
                                                        const FieldElement& g) {
  using curve25519::uint128;
  const auto [f0, f1, f2, f3, f4] = f.limb;
  const auto [g0, g1, g2, g3, g4] = g.limb;
  const uint64_t g1x19 = 19 * g1, g2x19 = 19 * g2, g3x19 = 19 * g3, g4x19 = 19 * g4;
  return curve25519::Carry(
      uint128{f0} * g0 + uint128{f1} * g4x19 + uint128{f2} * g3x19 + uint128{f3} * g2x19 +
          uint128{f4} * g1x19,
      uint128{f0} * g1 + uint128{f1} * g0 + uint128{f2} * g4x19 + uint128{f3} * g3x19 +
          uint128{f4} * g2x19,
      uint128{f0} * g2 + uint128{f1} * g1 + uint128{f2} * g0 + uint128{f3} * g4x19 +
          uint128{f4} * g3x19,
      uint128{f0} * g3 + uint128{f1} * g2 + uint128{f2} * g1 + uint128{f3} * g0 +
          uint128{f4} * g4x19,
      uint128{f0} * g4 + uint128{f1} * g3 + uint128{f2} * g2 + uint128{f3} * g1 + uint128{f4} * g0);
}

[[gnu::always_inline]] constexpr FieldElement Square(const FieldElement& f) {
  using curve25519::uint128;
  const auto [f0, f1, f2, f3, f4] = f.limb;
  const uint64_t f0x2 = 2 * f0, f1x2 = 2 * f1;
  const uint64_t f1x38 = 38 * f1, f2x38 = 38 * f2, f3x38 = 38 * f3;
  const uint64_t f3x19 = 19 * f3, f4x19 = 19 * f4;
  return curve25519::Carry(uint128{f0} * f0 + uint128{f1x38} * f4 + uint128{f2x38} * f3,
                           uint128{f0x2} * f1 + uint128{f2x38} * f4 + uint128{f3x19} * f3,
                           uint128{f0x2} * f2 + uint128{f1} * f1 + uint128{f3x38} * f4,
                           uint128{f0x2} * f3 + uint128{f1x2} * f2 + uint128{f4x19} * f4,
                           uint128{f0x2} * f4 + uint128{f1x2} * f3 + uint128{f2} * f2);
}

constexpr FieldElement TimesSmall(const FieldElement& f, uint32_t small) {
  using curve25519::uint128;
  return curve25519::Carry(uint128{f.limb[0]} * small, uint128{f.limb[1]} * small,
                           uint128{f.limb[2]} * small, uint128{f.limb[3]} * small,
                           uint128{f.limb[4]} * small);
}

constexpr FieldElement SquareTimes(FieldElement f, int times) {
  while (times-- > 0) f = Square(f);
  return f;
}

// f^(2^250 - 1), from which both exponents below are a few steps away; `f11` becomes f^11.
constexpr FieldElement PowerOf250Ones(const FieldElement& f, FieldElement& f11) {
  const FieldElement f2 = Square(f);
  const FieldElement f9 = SquareTimes(f2, 2) * f;
  f11 = f9 * f2;
  const FieldElement ones5 = Square(f11) * f9;
  const FieldElement ones10 = SquareTimes(ones5, 5) * ones5;
  const FieldElement ones20 = SquareTimes(ones10, 10) * ones10;
  const FieldElement ones40 = SquareTimes(ones20, 20) * ones20;
  const FieldElement ones50 = SquareTimes(ones40, 10) * ones10;
  const FieldElement ones100 = SquareTimes(ones50, 50) * ones50;
  const FieldElement ones200 = SquareTimes(ones100, 100) * ones100;
  return SquareTimes(ones200, 50) * ones50;
}

// 1 / f as f^(p - 2); zero for zero.
constexpr FieldElement Invert(const FieldElement& f) {
  FieldElement f11;
  const FieldElement ones250 = PowerOf250Ones(f, f11);
  return SquareTimes(ones250, 5) * f11;
}

// f^((p - 5) / 8), the heart of a square root.
constexpr FieldElement PowerForRoot(const FieldElement& f) {
  FieldElement f11;
  return SquareTimes(PowerOf250Ones(f, f11), 2) * f;
}

constexpr FieldElement FieldElement::FromBytes(const uint8_t bytes[32]) {
  using namespace curve25519;
  const uint64_t w0 = Load64(bytes), w1 = Load64(bytes + 8);
  const uint64_t w2 = Load64(bytes + 16), w3 = Load64(bytes + 24);
  return {w0 & kMask, (w0 >> 51 | w1 << 13) & kMask, (w1 >> 38 | w2 << 26) & kMask,
          (w2 >> 25 | w3 << 39) & kMask, (w3 >> 12) & kMask};
}

constexpr void FieldElement::ToBytes(uint8_t bytes[32]) const {
  using namespace curve25519;
  // One pass of carries leaves a value below 2p; adding 19 then shows in bit 255 whether it is p or
  // more, and p is taken off by adding 19 for good and dropping that bit.
  auto [l0, l1, l2, l3, l4] = Carry(limb[0], limb[1], limb[2], limb[3], limb[4]).limb;
  uint64_t over = (l0 + 19) >> 51;
  over = (l1 + over) >> 51;
  over = (l2 + over) >> 51;
  over = (l3 + over) >> 51;
  over = (l4 + over) >> 51;
  l0 += 19 * over;
  l1 += l0 >> 51;
  l2 += l1 >> 51;
  l3 += l2 >> 51;
  l4 += l3 >> 51;
  l0 &= kMask, l1 &= kMask, l2 &= kMask, l3 &= kMask, l4 &= kMask;
  Store64(bytes, l0 | l1 << 51);
  Store64(bytes + 8, l1 >> 13 | l2 << 38);
  Store64(bytes + 16, l2 >> 26 | l3 << 25);
  Store64(bytes + 24, l3 >> 39 | l4 << 12);
}

// A choice that depends on a secret is made by a mask of all ones or all zeros. The compiler is
// kept from seeing where the mask comes from, for it could turn the choice back into a branch.
inline uint64_t MaskFromBit(uint64_t bit) {
  uint64_t mask = 0 - bit;
  asm("" : "+r"(mask));
  return mask;
}

// f, or 0.
inline FieldElement OnlyIf(uint64_t mask, const FieldElement& f) {
  return {f.limb[0] & mask, f.limb[1] & mask, f.limb[2] & mask, f.limb[3] & mask, f.limb[4] & mask};
}

inline void SwapIf(uint64_t mask, FieldElement& f, FieldElement& g) {
#pragma GCC unroll 5
  for (int i = 0; i < 5; ++i) {
    const uint64_t difference = (f.limb[i] ^ g.limb[i]) & mask;
    f.limb[i] ^= difference;
    g.limb[i] ^= difference;
  }
}

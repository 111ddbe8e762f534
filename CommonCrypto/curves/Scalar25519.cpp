/*
 * Does arithmetic modulo L on integers held as 64-bit words, lowest word first. ScReduce and
 * ScMulAdd gather up to 512 bits in eight words and hand them to Reduce, which writes the 32-byte
 * remainder. ScIsReduced needs no reduction: the borrow of one subtraction is its answer.
 */
#include "CommonCrypto/curves/Scalar25519.h"

#include <string.h>

#include "CommonCrypto/curves/FieldElement.h"

namespace {

using curve25519::Load64;
using curve25519::Store64;
using curve25519::uint128;

constexpr uint64_t kOrder[5] = {0x5812631a5cf5d3ed, 0x14def9dea2f79cd6, 0, 0x1000000000000000, 0};

// 2^512 / L, rounded down.
constexpr uint64_t kReciprocal[5] = {0xed9ce5a30a2c131b, 0x2106215d086329a7, 0xffffffffffffffeb,
                                     0xffffffffffffffff, 0xf};

// product += a * b; the product has room for it.
template <int N>
void MultiplyAdd(uint64_t product[2 * N], const uint64_t a[N], const uint64_t b[N]) {
  for (int i = 0; i < N; ++i) {
    uint64_t carry = 0;
    for (int j = 0; j < N; ++j) {
      // At most (2^64 - 1)^2 + 2 * (2^64 - 1) = 2^128 - 1, so the sum can't overflow.
      const uint128 sum = uint128{a[i]} * b[j] + product[i + j] + carry;
      product[i + j] = static_cast<uint64_t>(sum);
      carry = static_cast<uint64_t>(sum >> 64);
    }
    for (int j = i + N; j < 2 * N; ++j) {
      const uint128 sum = uint128{product[j]} + carry;
      product[j] = static_cast<uint64_t>(sum);
      carry = static_cast<uint64_t>(sum >> 64);
    }
  }
}

// a -= b modulo 2^320; answers the borrow.
uint64_t Subtract(uint64_t a[5], const uint64_t b[5]) {
  uint64_t borrow = 0;
  for (int i = 0; i < 5; ++i) {
    const uint128 difference = uint128{a[i]} - b[i] - borrow;
    a[i] = static_cast<uint64_t>(difference);
    borrow = static_cast<uint64_t>(difference >> 64) & 1;
  }
  return borrow;
}

// Barrett's reduction: the quotient estimated with the reciprocal is at most 2 too small.
void Reduce(uint8_t s[32], uint64_t value[8]) {
  struct {
    uint64_t quotient[10] = {}, multiple[10] = {}, less[5];
  } t;
  // `value + 3` drops 192 bits and `t.quotient + 5` another 320, together the 2^512 that the
  // reciprocal is scaled by.
  MultiplyAdd<5>(t.quotient, value + 3, kReciprocal);
  MultiplyAdd<5>(t.multiple, t.quotient + 5, kOrder);
  // The true difference is below 3 * L, so five words hold it and the borrow can be ignored.
  Subtract(value, t.multiple);
  for (int times = 0; times < 2; ++times) {
    memcpy(t.less, value, sizeof t.less);
    // A borrow means that the value is already below L and stays. Both passes run in full, so the
    // time doesn't depend on the value.
    const uint64_t keep = MaskFromBit(Subtract(t.less, kOrder));
    for (int i = 0; i < 5; ++i) value[i] = (value[i] & keep) | (t.less[i] & ~keep);
  }
  for (int i = 0; i < 4; ++i) Store64(s + 8 * i, value[i]);
  explicit_bzero(&t, sizeof t);
}

}  // namespace

void ScReduce(uint8_t s[64]) {
  uint64_t value[8];
  for (int i = 0; i < 8; ++i) value[i] = Load64(s + 8 * i);
  Reduce(s, value);
  explicit_bzero(value, sizeof value);
}

void ScMulAdd(uint8_t s[32], const uint8_t a[32], const uint8_t b[32], const uint8_t c[32]) {
  struct {
    uint64_t a[4], b[4], sum[8] = {};
  } t;
  // All inputs are copied before Reduce writes, so `s` may be the same buffer as `a`, `b` or `c`.
  for (int i = 0; i < 4; ++i) {
    t.a[i] = Load64(a + 8 * i);
    t.b[i] = Load64(b + 8 * i);
    t.sum[i] = Load64(c + 8 * i);
  }
  MultiplyAdd<4>(t.sum, t.a, t.b);
  Reduce(s, t.sum);
  explicit_bzero(&t, sizeof t);
}

bool ScIsReduced(const uint8_t s[32]) {
  uint64_t value[5] = {};
  for (int i = 0; i < 4; ++i) value[i] = Load64(s + 8 * i);
  return Subtract(value, kOrder) == 1;
}

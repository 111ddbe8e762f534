/*
 * Expands a 128-bit key into 44 words and encrypts single blocks with tables built at compile
 * time. The constructor fills schedule_, and EncryptBlock walks through it once from front to
 * back, four words per round key. The state is four big-endian words, one for each column, with
 * the first row in the top byte.
 */
#include "CommonCrypto/primitives/Aes128.h"

#include <string.h>

#include <array>
#include <bit>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace {

// Multiplies by x in the field of AES.
constexpr uint8_t Double(uint8_t value) {
  // The return type cuts off bit 8, and 0x1b stands for it: 0x80 becomes 0x1b.
  return value << 1 ^ (value & 0x80 ? 0x1b : 0);
}

constexpr auto kBox = [] {
  std::array<uint8_t, 256> box{};
  // Zero has no inverse and the loop never reaches it, so its entry is set by hand.
  box[0] = 0x63;
  // 3 generates the field, so `value` meets every element but 0, and `inverse` its inverse.
  uint8_t value = 1, inverse = 1;
  do {
    // This multiplies by 3, and the next four lines divide `inverse` by 3, so their product stays
    // 1. The first pass gives 3 and 0xf6, and box[3] becomes 0x7b.
    value ^= Double(value);
    inverse ^= inverse << 1;
    inverse ^= inverse << 2;
    inverse ^= inverse << 4;
    if (inverse & 0x80) inverse ^= 0x09;
    box[value] = 0x63 ^ inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^
                 std::rotl(inverse, 3) ^ std::rotl(inverse, 4);
  } while (value != 1);
  return box;
}();

// What a byte in the first row adds to its column: substituted, then mixed. The other rows add the
// same, turned.
constexpr auto kColumns = [] {
  std::array<uint32_t, 256> columns{};
  for (int i = 0; i < 256; ++i) {
    const uint32_t once = kBox[i], twice = Double(kBox[i]);
    columns[i] = twice << 24 | once << 16 | once << 8 | (once ^ twice);
  }
  return columns;
}();

uint32_t SubstituteBytes(uint32_t w0, uint32_t w1, uint32_t w2, uint32_t w3) {
  return uint32_t{kBox[w0 >> 24]} << 24 | uint32_t{kBox[w1 >> 16 & 0xff]} << 16 |
         uint32_t{kBox[w2 >> 8 & 0xff]} << 8 | kBox[w3 & 0xff];
}

uint32_t MixColumn(uint32_t w0, uint32_t w1, uint32_t w2, uint32_t w3) {
  return kColumns[w0 >> 24] ^ std::rotr(kColumns[w1 >> 16 & 0xff], 8) ^
         std::rotr(kColumns[w2 >> 8 & 0xff], 16) ^ std::rotr(kColumns[w3 & 0xff], 24);
}

}  // namespace

Aes128::Aes128(const uint8_t key[16]) {
  uint8_t constant = 1;
  for (int i = 0; i < 4; ++i) schedule_[i] = LoadBig<uint32_t>(key + 4 * i);
  for (int i = 4; i < 4 * (kRounds + 1); ++i) {
    uint32_t word = schedule_[i - 1];
    // The first word of each round key is rotated, substituted and given the round constant, which
    // runs 1, 2, 4 up to 0x80, then 0x1b and 0x36.
    if (i % 4 == 0) {
      word = std::rotl(word, 8);
      word = SubstituteBytes(word, word, word, word) ^ uint32_t { constant } << 24;
      constant = Double(constant);
    }
    schedule_[i] = schedule_[i - 4] ^ word;
  }
}

Aes128::~Aes128() {
  explicit_bzero(schedule_, sizeof schedule_);
}

void Aes128::EncryptBlock(const uint8_t in[16], uint8_t out[16]) const {
  // `key` moves on with every word used, so the columns must be handled in the order a, b, c, d,
  // here and in `round`.
  const uint32_t* key = schedule_;
  uint32_t a = LoadBig<uint32_t>(in) ^ *key++, b = LoadBig<uint32_t>(in + 4) ^ *key++;
  uint32_t c = LoadBig<uint32_t>(in + 8) ^ *key++, d = LoadBig<uint32_t>(in + 12) ^ *key++;
  const auto round = [&](auto column) {
    const uint32_t a0 = a, b0 = b, c0 = c, d0 = d;
    a = column(a0, b0, c0, d0) ^ *key++;
    b = column(b0, c0, d0, a0) ^ *key++;
    c = column(c0, d0, a0, b0) ^ *key++;
    d = column(d0, a0, b0, c0) ^ *key++;
  };
  for (int i = 1; i < kRounds; ++i) round(MixColumn);
  // The last round has no mixing of columns, so it uses the plain box.
  round(SubstituteBytes);
  StoreBig(out, a), StoreBig(out + 4, b), StoreBig(out + 8, c), StoreBig(out + 12, d);
}

// The field arithmetic and the S-box that both directions of AES use.

#pragma once

#include <array>
#include <bit>
#include <cstdint>

namespace aes {

// Multiplies by x in the field of AES.
constexpr uint8_t Double(uint8_t value) {
  return value << 1 ^ (value & 0x80 ? 0x1b : 0);
}

inline constexpr auto kBox = [] {
  std::array<uint8_t, 256> box{};
  box[0] = 0x63;
  // 3 generates the field, so `value` meets every element but 0, and `inverse` its inverse.
  uint8_t value = 1, inverse = 1;
  do {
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

}  // namespace aes

/*
 * Computes a CRC-32 a byte at a time from a table that is worked out at compile time.
 */
#include "CommonCrypto/primitives/Crc32.h"

#include <array>

namespace {

constexpr auto kTable = [] {
  std::array<uint32_t, 256> table;
  for (uint32_t n = 0; n < 256; ++n) {
    uint32_t crc = n;
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0xedb88320 : 0);
    table[n] = crc;
  }
  return table;
}();

}  // namespace

uint32_t Crc32Update(const uint8_t* data, size_t length, uint32_t crc) {
  // The low byte of `crc`, XORed with the data, picks the entry.
  for (size_t i = 0; i < length; ++i) crc = (crc >> 8) ^ kTable[(crc ^ data[i]) & 0xff];
  return crc;
}

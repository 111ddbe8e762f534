#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

namespace hex_flags {
inline constexpr int kReverse = 1;  // the last byte first
inline constexpr int kUpperCase = 2;
inline constexpr int kSecure = 4;  // the result is a secure string
inline constexpr int kNoColons = 8;
}  // namespace hex_flags

// Two digits for each byte, with ':' between bytes: «0a:ff».
VUnicodeString VBytesToHex(const uint8_t* data, size_t count, int flags = 0);

// Writes a byte for each two digits, of either case. False for an odd number of them and for any
// other character; what was written by then means nothing.
bool VHexToBytes(std::wstring_view digits, uint8_t* out);

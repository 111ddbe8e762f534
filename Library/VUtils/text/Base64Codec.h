#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Base64 in the alphabet of RFC 4648, padded with '='.
namespace Base64Codec {

constexpr size_t EncodedLength(size_t length) {
  return (length + 2) / 3 * 4;
}

// In one line. *outLength holds the room on entry, the characters written on return; false, with
// none written, when they don't fit.
bool Encode(const void* data, size_t length, char* out, size_t* outLength);
VString EncodeToString(const void* data, size_t length, StringMode mode = StringMode::Normal);

// Room that suffices for any text of this length.
constexpr size_t MaxDecodedLength(size_t textLength) {
  return textLength / 4 * 3;
}

// Decodes groups of four characters and skips those outside the alphabet, line breaks among them.
// *length holds the room on entry, the bytes written on return. False when text is left over: less
// than four characters at the end, even if they are a line break, or groups that didn't fit.
bool Decode(std::string_view text, uint8_t* out, size_t* length);

}  // namespace Base64Codec

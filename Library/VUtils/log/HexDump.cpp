/*
 * Formats bytes as lines of hexadecimal numbers and printable characters, optionally led by the
 * decimal offset; no bytes give an empty text.
 */
#include "Library/VUtils/log/HexDump.h"

#include <algorithm>

#include "Library/VUtils/text/FormatText.h"

static constexpr size_t kBytesPerLine = 16;

VUnicodeString FormatHexDump(const uint8_t* data, size_t length, bool withOffsets,
                             const wchar_t* lineEnd) {
  std::wstring dump;
  for (size_t offset = 0; offset < length; offset += kBytesPerLine) {
    if (withOffsets) dump += VFormatText(0, L"%1!08d! | ", offset);
    const size_t count = std::min(kBytesPerLine, length - offset);
    std::wstring characters;
    for (size_t i = offset; i < offset + count; ++i) {
      const uint8_t byte = data[i];
      dump += VFormatText(0, L"%1!02x! ", byte);
      characters += byte >= 32 && byte <= 126 && byte != '%' ? static_cast<wchar_t>(byte) : L'.';
    }
    // Keeps the character column aligned: a last line of 10 bytes gets 3 * 6 + 1 = 19 spaces, a
    // full line just 1.
    dump.append(3 * (kBytesPerLine - count) + 1, L' ');
    characters.resize(kBytesPerLine, L' ');
    dump += characters + lineEnd;
  }
  return VUnicodeString(dump);
}

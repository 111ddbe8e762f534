#include "Library/VUtils/text/Hex.h"

VUnicodeString VBytesToHex(const uint8_t* data, size_t count, int flags) {
  const wchar_t* digits = flags & hex_flags::kUpperCase ? L"0123456789ABCDEF" : L"0123456789abcdef";
  VUnicodeString text(L"", flags & hex_flags::kSecure ? StringMode::Secure : StringMode::Normal);
  text.Reserve(3 * count);
  for (size_t i = 0; i < count; ++i) {
    if (i > 0 && !(flags & hex_flags::kNoColons)) text += L':';
    const uint8_t byte = data[flags & hex_flags::kReverse ? count - 1 - i : i];
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

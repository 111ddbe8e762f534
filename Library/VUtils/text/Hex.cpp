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

static int DigitValue(wchar_t digit) {
  if (digit >= L'0' && digit <= L'9') return digit - L'0';
  if (digit >= L'a' && digit <= L'f') return digit - L'a' + 10;
  if (digit >= L'A' && digit <= L'F') return digit - L'A' + 10;
  return -1;
}

bool VHexToBytes(std::wstring_view digits, uint8_t* out) {
  if (digits.size() % 2 != 0) return false;
  for (size_t i = 0; i < digits.size(); i += 2) {
    const int high = DigitValue(digits[i]), low = DigitValue(digits[i + 1]);
    if (high < 0 || low < 0) return false;
    *out++ = static_cast<uint8_t>(high << 4 | low);
  }
  return true;
}

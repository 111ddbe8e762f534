#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// The value of up to eight hexadecimal digits in either case; nothing for any other text.
inline std::optional<uint32_t> ParseHexDigits(std::wstring_view digits) {
  if (digits.empty() || digits.size() > 8) return {};
  uint32_t value = 0;
  for (const wchar_t ch : digits) {
    const size_t digit = std::wstring_view(L"0123456789abcdef0123456789ABCDEF").find(ch);
    if (digit == std::wstring_view::npos) return {};
    value = value << 4 | (digit & 15);
  }
  return value;
}

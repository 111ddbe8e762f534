#pragma once

namespace SSH2 {

// Control characters and line separators. Unlike iswcntrl, independent of the locale.
constexpr bool IsControl(wchar_t c) {
  return c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0x2028 || c == 0x2029;
}

}  // namespace SSH2

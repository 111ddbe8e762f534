#pragma once

namespace SSH2 {

// What a terminal obeys, or a file of lines takes for a new one. Not iswcntrl: what is harmless
// doesn't depend on the locale.
constexpr bool IsControl(wchar_t c) {
  return c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0x2028 || c == 0x2029;
}

}  // namespace SSH2

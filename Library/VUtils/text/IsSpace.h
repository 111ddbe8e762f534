#pragma once

#include <cctype>
#include <cwctype>

// White space of either kind of text, as the locale has it.
inline bool IsSpace(char ch) {
  return isspace(static_cast<unsigned char>(ch));
}
inline bool IsSpace(wchar_t ch) {
  return iswspace(static_cast<wint_t>(ch));
}

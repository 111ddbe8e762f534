#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The words of HTTP are ASCII, whatever the locale. Views point into the text that was given.

namespace Str {

bool EqualsNoCase(std::string_view a, std::string_view b);
bool StartsWithNoCase(std::string_view text, std::string_view prefix);

struct less_NoCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

inline constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";
std::string_view Trim(std::string_view text);

// Empty pieces are kept; an empty text has none.
std::vector<std::string_view> Split(std::string_view text, char separator);

// At the first separator. Without one, all is `before`.
struct Halves {
  std::string_view before;
  std::optional<std::string_view> after;
};
Halves Cut(std::string_view text, char separator);

// Digits alone, with white space around them at most: no sign and no "0x", which a proxy before
// this server may read as another number.
std::optional<uint64_t> ToNumber(std::string_view text, int base = 10);

// For messages: UTF-8, and a byte that isn't as the character of its value.
std::wstring ToText(std::string_view bytes);
std::string ToUtf8(std::wstring_view text);

}  // namespace Str

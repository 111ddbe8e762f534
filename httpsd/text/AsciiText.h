#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Functions for the words of HTTP. They are ASCII, so the locale doesn't matter. Views that the
// functions return point into the text that was given.

namespace Str {

bool EqualsNoCase(std::string_view a, std::string_view b);
bool StartsWithNoCase(std::string_view text, std::string_view prefix);

struct less_NoCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

inline constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";
std::string_view Trim(std::string_view text);

// Empty pieces are kept, but an empty text gives no pieces.
std::vector<std::string_view> Split(std::string_view text, char separator);

// Cuts the text at the first separator. Without one, all of it is `before`.
struct Halves {
  std::string_view before;
  std::optional<std::string_view> after;
};
Halves Cut(std::string_view text, char separator);

// Accepts only digits, with white space around them. A proxy before this server may take a number
// with a sign or "0x" for another value.
std::optional<uint64_t> ToNumber(std::string_view text, int base = 10);

// Decodes UTF-8. Any other byte becomes the character of its value, as in Latin-1.
std::wstring ToText(std::string_view bytes);
std::string ToUtf8(std::wstring_view text);

}  // namespace Str

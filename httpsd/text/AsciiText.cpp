#include "httpsd/text/AsciiText.h"

#include <algorithm>
#include <charconv>

#include "Library/VUtils/text/Encoding.h"

namespace Str {

static unsigned char ToLower(unsigned char ch) {
  return ch >= 'A' && ch <= 'Z' ? ch - 'A' + 'a' : ch;
}

bool EqualsNoCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, ToLower, ToLower);
}

bool StartsWithNoCase(std::string_view text, std::string_view prefix) {
  return EqualsNoCase(text.substr(0, prefix.size()), prefix);
}

bool less_NoCase::operator()(std::string_view a, std::string_view b) const {
  return std::ranges::lexicographical_compare(a, b, {}, ToLower, ToLower);
}

std::string_view Trim(std::string_view text) {
  const size_t first = text.find_first_not_of(kWhiteSpace);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kWhiteSpace) + 1 - first);
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  if (text.empty()) return pieces;
  for (Halves halves = {{}, text}; halves.after;) {
    halves = Cut(*halves.after, separator);
    pieces.push_back(halves.before);
  }
  return pieces;
}

Halves Cut(std::string_view text, char separator) {
  const size_t at = text.find(separator);
  if (at == text.npos) return {text, std::nullopt};
  return {text.substr(0, at), text.substr(at + 1)};
}

std::optional<uint64_t> ToNumber(std::string_view text, int base) {
  const std::string_view digits = Trim(text);
  const char* const end = digits.data() + digits.size();
  uint64_t value;
  const auto [rest, error] = std::from_chars(digits.data(), end, value, base);
  return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}

std::wstring ToText(std::string_view bytes) {
  if (std::ranges::all_of(bytes, [](unsigned char ch) { return ch < 0x80; })) {
    return {bytes.begin(), bytes.end()};
  }
  std::wstring text;
  VUTF8ToWString(bytes.data(), bytes.size(), text, BadUTF8::KeepAsCharacters);
  return text;
}

std::string ToUtf8(std::wstring_view text) {
  VUnicodeString whole(text);
  VReplaceLoneHighSurrogates(whole);
  return std::string(VUnicodeToUTF8(whole));
}

}  // namespace Str

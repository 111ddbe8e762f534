#include "ftpsd/protocol/Words.h"

#include <algorithm>
#include <charconv>
#include <utility>

static char Upper(char ch) {
  return ch >= 'a' && ch <= 'z' ? static_cast<char>(ch - 'a' + 'A') : ch;
}

std::string ToUpper(std::string_view text) {
  std::string upper(text);
  std::ranges::transform(upper, upper.begin(), Upper);
  return upper;
}

bool IsWord(std::string_view text, std::string_view word) {
  return std::ranges::equal(text, word, {}, Upper, Upper);
}

bool BeginsWith(std::string_view text, std::string_view beginning) {
  return IsWord(text.substr(0, beginning.size()), beginning);
}

std::string_view SkipSpace(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
}

std::optional<std::string_view> TakeUpTo(std::string_view& text, char separator) {
  const size_t end = text.find(separator);
  if (end == text.npos) return {};
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(end + 1);
  return taken;
}

std::string_view TakeField(std::string_view& text, char separator) {
  const auto field = TakeUpTo(text, separator);
  return field ? *field : std::exchange(text, {});
}

std::optional<uint64_t> ParseDigits(std::string_view text, int base) {
  uint64_t value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, base);
  if (error != std::errc() || end != text.end()) return {};
  return value;
}

std::optional<uint64_t> ParseNumber(std::string_view text) {
  text = SkipSpace(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  return ParseDigits(text);
}

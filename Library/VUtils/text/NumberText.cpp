#include "Library/VUtils/text/NumberText.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <concepts>
#include <cstdlib>
#include <cwchar>
#include <cwctype>
#include <string_view>
#include <type_traits>
#include <utility>

#include "Library/VUtils/text/IsSpace.h"

static void Convert(const char* text, char** end, int base, unsigned long long& value) {
  value = strtoull(text, end, base);
}
static void Convert(const wchar_t* text, wchar_t** end, int base, unsigned long long& value) {
  value = wcstoull(text, end, base);
}
static void Convert(const char* text, char** end, int base, long long& value) {
  value = strtoll(text, end, base);
}
static void Convert(const wchar_t* text, wchar_t** end, int base, long long& value) {
  value = wcstoll(text, end, base);
}

template <class Integer, class C>
static bool ParsePrefix(const C* text, Integer* value, size_t* consumed, int base = 10) {
  if (!text) return false;
  std::conditional_t<std::unsigned_integral<Integer>, unsigned long long, long long> parsed;
  C* end;
  errno = 0;
  Convert(text, &end, base, parsed);
  if (end == text || errno == ERANGE || !std::in_range<Integer>(parsed)) return false;

  // The unsigned conversions wrap negative numbers instead of refusing them.
  const std::basic_string_view<C> read(text, end);
  if (std::unsigned_integral<Integer> && read.find(C('-')) != read.npos) return false;

  *value = static_cast<Integer>(parsed);
  *consumed = read.size();
  return true;
}

template <class Integer, class C>
static bool ParseWhole(const C* text, Integer* value, int base = 10) {
  Integer parsed;
  size_t consumed;
  if (!ParsePrefix(text, &parsed, &consumed, base)) return false;
  for (const C* rest = text + consumed; *rest; ++rest) {
    if (!IsSpace(*rest)) return false;
  }
  *value = parsed;
  return true;
}

template <class C>
bool VParseUInt16Prefix(const C* text, uint16_t* value, size_t* consumed) {
  return ParsePrefix(text, value, consumed);
}

template <class C>
bool VParseUInt32Prefix(const C* text, uint32_t* value, size_t* consumed, int base) {
  return ParsePrefix(text, value, consumed, base);
}

template <class C>
bool VParseUInt64Prefix(const C* text, uint64_t* value, size_t* consumed, int base) {
  return ParsePrefix(text, value, consumed, base);
}

template <class C>
bool VParseUInt16(const C* text, uint16_t* value) {
  return ParseWhole(text, value);
}

template <class C>
bool VParseUInt32(const C* text, uint32_t* value, int base) {
  return ParseWhole(text, value, base);
}

template <class C>
bool VParseUInt64(const C* text, uint64_t* value, int base) {
  return ParseWhole(text, value, base);
}

template <class C>
bool VParseInt64(const C* text, int64_t* value) {
  return ParseWhole(text, value);
}

template <class C>
bool VToInt64(const C* text, int64_t* value) {
  size_t consumed;
  return ParsePrefix(text, value, &consumed);
}

template <class C>
bool VIsNumber(const C* text) {
  if (!text || !*text) return false;
  while (IsSpace(*text)) ++text;
  while (*text >= C('0') && *text <= C('9')) ++text;
  while (IsSpace(*text)) ++text;
  return !*text;
}

template <class C, class Integer>
std::basic_string<C> VIntToString(Integer value, int radix) {
  char digits[24];
  std::to_chars_result result;
  if (radix == 8 || radix == 16) {
    result = std::to_chars(digits, std::end(digits), std::make_unsigned_t<Integer>(value), radix);
    std::transform(digits, result.ptr, digits, toupper);
  } else {
    result = std::to_chars(digits, std::end(digits), value);
  }
  return std::basic_string<C>(digits, result.ptr);
}

VUnicodeString VFormatDouble(const wchar_t* format, double value) {
  wchar_t text[256];
  if (swprintf(text, std::size(text), format, value) < 0) return VUnicodeString();
  return VUnicodeString(text);
}

#define PARSERS(C)                                                     \
  template bool VParseUInt16Prefix(const C*, uint16_t*, size_t*);      \
  template bool VParseUInt32Prefix(const C*, uint32_t*, size_t*, int); \
  template bool VParseUInt64Prefix(const C*, uint64_t*, size_t*, int); \
  template bool VParseUInt16(const C*, uint16_t*);                     \
  template bool VParseUInt32(const C*, uint32_t*, int);                \
  template bool VParseUInt64(const C*, uint64_t*, int);                \
  template bool VParseInt64(const C*, int64_t*);                       \
  template bool VToInt64(const C*, int64_t*);                          \
  template bool VIsNumber(const C*);
PARSERS(char)
PARSERS(wchar_t)

#define PRINTERS(Integer)                          \
  template std::string VIntToString(Integer, int); \
  template std::wstring VIntToString<wchar_t>(Integer, int);
PRINTERS(short)
PRINTERS(unsigned short)
PRINTERS(int)
PRINTERS(unsigned)
PRINTERS(long)
PRINTERS(unsigned long)
PRINTERS(long long)
PRINTERS(unsigned long long)

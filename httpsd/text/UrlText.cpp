#include "httpsd/text/UrlText.h"

#include <algorithm>
#include <charconv>

#include "Library/VUtils/system/Paths.h"
#include "httpsd/text/AsciiText.h"

// Returns 0xFF if the character isn't a hexadecimal digit.
static unsigned GetDigitValue(char digit) {
  unsigned value = 0xFF;
  std::from_chars(&digit, &digit + 1, value, 16);
  return value;
}

std::string PercentDecode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%' || text.size() - i < 3) {
      decoded += text[i];
    } else if (text[i + 1] == '%') {
      decoded += text[++i];
    } else {
      decoded += static_cast<char>(GetDigitValue(text[i + 1]) << 4 | GetDigitValue(text[i + 2]));
      i += 2;
    }
  }
  return decoded;
}

static bool IsLetterOrDigit(char ch) {
  return (ch >= 'a' && ch <= 'z') || (ch >= 'A' && ch <= 'Z') || (ch >= '0' && ch <= '9');
}

std::string PercentEncode(std::string_view text, std::string_view kept) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  encoded.reserve(text.size());
  for (const unsigned char ch : text) {
    if (IsLetterOrDigit(ch) || kept.find(ch) != kept.npos) {
      encoded += ch;
    } else {
      encoded += {'%', kDigits[ch >> 4], kDigits[ch & 0xF]};
    }
  }
  return encoded;
}

static std::string_view RemoveOrigin(std::string_view path) {
  for (const std::string_view scheme : {"http://", "https://"}) {
    if (!Str::StartsWithNoCase(path, scheme)) continue;
    const size_t end = path.find('/', scheme.size());
    return end == path.npos ? "/" : path.substr(end);
  }
  return path;
}

bool HasWholeEscapes(std::string_view text) {
  for (size_t i = text.find('%'); i != text.npos; i = text.find('%', i + 3)) {
    const std::string_view digits = text.substr(i + 1, 2);
    if (digits.size() < 2 ||
        !std::ranges::all_of(digits, [](char c) { return GetDigitValue(c) < 16; })) {
      return false;
    }
  }
  return true;
}

std::optional<RequestTarget> SplitRequestTarget(std::string_view target) {
  const auto [address, fragment] = Str::Cut(target, '#');
  const auto [path, query] = Str::Cut(address, '?');
  if (!HasWholeEscapes(path)) return {};
  return RequestTarget{PercentDecode(RemoveOrigin(path)), PercentDecode(query.value_or("")),
                       fragment && !query};
}

std::string JoinPath(std::string_view base, std::string_view name) {
  return std::string(VCombinePath(base, name));
}

std::string_view StripTrailingSlashes(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return path;
}

std::string_view GetLastComponent(std::string_view path) {
  path = StripTrailingSlashes(path);
  return path == "/" ? path : path.substr(path.rfind('/') + 1);
}

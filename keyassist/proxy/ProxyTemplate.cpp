#include "keyassist/proxy/ProxyTemplate.h"

#include <algorithm>

#include "keyassist/proxy/ProxyMessages.h"

static bool BeginsWithOctalDigit(std::string_view text) {
  return !text.empty() && text[0] >= '0' && text[0] <= '7';
}

static char Take(std::string_view& text) {
  const char first = text[0];
  text.remove_prefix(1);
  return first;
}

// What follows a backslash.
static char TakeEscaped(std::string_view& text) {
  constexpr std::string_view kLetters = "benrt", kMeanings = "\b\033\n\r\t";
  if (!BeginsWithOctalDigit(text)) {
    const char letter = Take(text);
    const size_t known = kLetters.find(letter);
    return known == kLetters.npos ? letter : kMeanings[known];
  }
  unsigned value = 0;
  for (int digits = 0; digits < 3 && BeginsWithOctalDigit(text); ++digits) {
    value = value * 8 + (Take(text) - '0');
  }
  return static_cast<char>(value);
}

std::string UnescapeProxyText(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const char c = Take(text);
    if (c != '\\') {
      result += c;
    } else if (!text.empty()) {
      result += TakeEscaped(text);
    }
  }
  return result;
}

SocketStatus ExpandProxyTemplate(std::string& text, std::string_view host, uint16_t port) {
  std::string result;
  for (std::string_view rest = text; !rest.empty();) {
    const char c = Take(rest);
    if (c != '%' || rest.empty()) {
      result += c;
      continue;
    }
    switch (Take(rest)) {
      case 'h':
      case 'H':
        result += host;
        break;
      case 'p':
      case 'P':
        result += std::to_string(port);
        break;
      case '%':
        result += '%';
        break;
      default:
        return msg::ProxyTemplateInvalid;
    }
  }
  text = std::move(result);
  return 0;
}

bool IsOneWord(std::string_view host) {
  return std::ranges::none_of(host, [](unsigned char c) { return c <= ' ' || c == 0x7F; });
}

#include "Library/VUtils/text/Punycode.h"

#include <algorithm>
#include <cstdint>

#include "Library/VUtils/text/Encoding.h"

// The parameters of RFC 3492, section 5.
static constexpr uint32_t kBase = 36;
static constexpr uint32_t kTMin = 1;
static constexpr uint32_t kTMax = 26;
static constexpr uint32_t kSkew = 38;
static constexpr uint32_t kDamp = 700;
static constexpr uint32_t kInitialBias = 72;
static constexpr uint32_t kInitialN = 0x80;
static constexpr char kDelimiter = '-';

static constexpr size_t kLongestOutput = 2048;

static uint32_t Adapt(uint64_t delta, uint64_t points, bool first) {
  delta /= first ? kDamp : 2;
  delta += delta / points;
  uint32_t k = 0;
  for (; delta > (kBase - kTMin) * kTMax / 2; k += kBase) delta /= kBase - kTMin;
  return static_cast<uint32_t>(k + (kBase - kTMin + 1) * delta / (delta + kSkew));
}

static uint32_t Threshold(uint32_t k, uint32_t bias) {
  return k <= bias ? kTMin : std::min(k - bias, kTMax);
}

static char EncodeDigit(uint64_t digit) {
  return static_cast<char>(digit < 26 ? 'a' + digit : '0' + (digit - 26));
}

// kBase for what is no digit.
static uint32_t DecodeDigit(char ch) {
  if (ch >= 'a' && ch <= 'z') return ch - 'a';
  if (ch >= 'A' && ch <= 'Z') return ch - 'A';
  if (ch >= '0' && ch <= '9') return ch - '0' + 26;
  return kBase;
}

static void AppendNumber(std::string& out, uint64_t number, uint32_t bias) {
  for (uint32_t k = kBase;; k += kBase) {
    const uint32_t t = Threshold(k, bias);
    if (number < t) break;
    out += EncodeDigit(t + (number - t) % (kBase - t));
    number = (number - t) / (kBase - t);
  }
  out += EncodeDigit(number);
}

bool VPunycodeEncode(std::wstring_view text, std::string& out) {
  out.clear();
  // A longer text can't fit, as every character takes at least a byte. The limit also keeps the
  // sums below from overflowing.
  if (text.size() > kLongestOutput) return false;

  std::string encoded;
  for (const wchar_t ch : text) {
    if (static_cast<uint32_t>(ch) > kLastCodePoint) return false;
    if (ch < 0x80) encoded += static_cast<char>(ch);
  }
  const size_t basic = encoded.size();
  if (basic > 0) encoded += kDelimiter;

  uint64_t n = kInitialN;
  uint64_t delta = 0;
  uint32_t bias = kInitialBias;
  for (size_t handled = basic; handled < text.size(); ++n, ++delta) {
    uint64_t next = kLastCodePoint;
    for (const uint64_t ch : text) {
      if (ch >= n) next = std::min(next, ch);
    }
    delta += (next - n) * (handled + 1);
    n = next;
    for (const uint64_t ch : text) {
      if (ch < n) ++delta;
      if (ch != n) continue;
      AppendNumber(encoded, delta, bias);
      if (encoded.size() > kLongestOutput) return false;
      bias = Adapt(delta, handled + 1, handled == basic);
      delta = 0;
      ++handled;
    }
  }
  if (encoded.size() > kLongestOutput) return false;
  out = std::move(encoded);
  return true;
}

// Reads one variable-length number at *pos; false when it is cut, malformed or too large.
static bool ReadNumber(std::string_view text, size_t* pos, uint32_t bias, uint64_t* number) {
  *number = 0;
  uint64_t weight = 1;
  for (uint32_t k = kBase;; k += kBase) {
    if (*pos == text.size()) return false;
    const uint32_t digit = DecodeDigit(text[(*pos)++]);
    if (digit == kBase) return false;
    *number += digit * weight;
    const uint32_t t = Threshold(k, bias);
    if (digit < t) return *number <= UINT32_MAX;
    weight *= kBase - t;
    if (*number > UINT32_MAX || weight > UINT32_MAX) return false;
  }
}

bool VPunycodeDecode(std::string_view text, std::wstring& out) {
  out.clear();
  const size_t delimiter = text.rfind(kDelimiter);
  const size_t basic = delimiter == text.npos ? 0 : delimiter;
  std::wstring decoded;
  for (const char ch : text.substr(0, basic)) {
    if (static_cast<uint8_t>(ch) >= 0x80) return false;
    decoded += static_cast<wchar_t>(ch);
  }

  uint64_t n = kInitialN;
  uint64_t i = 0;
  uint32_t bias = kInitialBias;
  for (size_t pos = basic > 0 ? basic + 1 : 0; pos < text.size();) {
    uint64_t delta;
    if (!ReadNumber(text, &pos, bias, &delta)) return false;
    const uint64_t points = decoded.size() + 1;
    i += delta;
    bias = Adapt(delta, points, decoded.size() == basic);
    n += i / points;
    i %= points;
    if (n > kLastCodePoint) return false;
    decoded.insert(i, 1, static_cast<wchar_t>(n));
    ++i;
  }
  out = std::move(decoded);
  return true;
}

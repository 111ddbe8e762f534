#include "Library/VUtils/text/Base64Codec.h"

#include <algorithm>
#include <array>

namespace Base64Codec {

static constexpr char kAlphabet[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
static constexpr uint8_t kForeign = 0x80;

static constexpr std::array<uint8_t, 256> kValues = [] {
  std::array<uint8_t, 256> values;
  values.fill(kForeign);
  for (uint8_t i = 0; i < 64; ++i) values[static_cast<uint8_t>(kAlphabet[i])] = i;
  values['='] = 0;
  return values;
}();

bool Encode(const void* data, size_t length, char* out, size_t* outLength) {
  const bool fits = EncodedLength(length) <= *outLength;
  *outLength = fits ? EncodedLength(length) : 0;
  if (!fits) return false;

  const auto* bytes = static_cast<const uint8_t*>(data);
  for (size_t i = 0; i < length; i += 3) {
    const size_t count = std::min<size_t>(length - i, 3);
    const uint32_t group =
        bytes[i] << 16 | (count > 1 ? bytes[i + 1] << 8 : 0) | (count > 2 ? bytes[i + 2] : 0);
    *out++ = kAlphabet[group >> 18];
    *out++ = kAlphabet[group >> 12 & 63];
    *out++ = count > 1 ? kAlphabet[group >> 6 & 63] : '=';
    *out++ = count > 2 ? kAlphabet[group & 63] : '=';
  }
  return true;
}

VString EncodeToString(const void* data, size_t length, StringMode mode) {
  VString text("", mode);
  size_t textLength = EncodedLength(length);
  Encode(data, length, text.GetBuffer(textLength), &textLength);
  text.SetLength(textLength);
  return text;
}

// Takes up to four characters of the alphabet off the text; answers how many bytes they give.
static size_t DecodeGroup(std::string_view& text, uint8_t (&bytes)[3]) {
  char taken[4] = {'=', '=', '=', '='};
  uint32_t group = 0;
  size_t count = 0;
  while (count < 4 && !text.empty()) {
    const char ch = text.front();
    text.remove_prefix(1);
    const uint8_t value = kValues[static_cast<uint8_t>(ch)];
    if (value == kForeign) continue;
    group |= static_cast<uint32_t>(value) << (18 - 6 * count);
    taken[count++] = ch;
  }
  for (int i = 0; i < 3; ++i) bytes[i] = static_cast<uint8_t>(group >> (16 - 8 * i));
  if (count < 2) return 0;
  return taken[2] == '=' ? 1 : taken[3] == '=' ? 2 : 3;
}

bool Decode(std::string_view text, uint8_t* out, size_t* length) {
  const size_t room = *length;
  *length = 0;
  while (text.size() > 3) {
    std::string_view rest = text;
    uint8_t bytes[3];
    const size_t count = DecodeGroup(rest, bytes);
    if (count > room - *length) break;
    std::copy_n(bytes, count, out + *length);
    *length += count;
    text = rest;
  }
  return text.empty();
}

}  // namespace Base64Codec

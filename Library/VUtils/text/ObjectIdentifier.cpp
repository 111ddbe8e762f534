#include "Library/VUtils/text/ObjectIdentifier.h"

#include <span>
#include <string>

#include "Library/VUtils/text/NumberText.h"
#include "Library/VUtils/text/Tokenize.h"

static constexpr uint8_t kTag = 0x06;

// The bytes that the header announces; nothing when they are not all there.
static std::span<const uint8_t> ReadContent(std::span<const uint8_t> der) {
  if (der.size() < 2 || der[0] != kTag) return {};
  size_t length = der[1];
  der = der.subspan(2);
  if (length >= 0x80) {
    const size_t lengthBytes = length & 0x7F;
    if (lengthBytes > der.size()) return {};
    length = 0;
    for (const uint8_t byte : der.first(lengthBytes)) {
      length = length << 8 | byte;
      if (length > der.size()) return {};
    }
    der = der.subspan(lengthBytes);
  }
  return length <= der.size() ? der.first(length) : std::span<const uint8_t>();
}

VString VOidToText(const uint8_t* der, size_t length, bool withHeader) {
  std::span<const uint8_t> content(der, length);
  if (withHeader) content = ReadContent(content);

  std::string text;
  uint32_t value = 0;
  for (const uint8_t byte : content) {
    value = value << 7 | (byte & 0x7F);
    if (byte & 0x80) continue;
    if (text.empty()) {
      // The first number holds two components: 40 times the first plus the second.
      const uint32_t first = value < 40 ? 0 : value < 80 ? 1 : 2;
      text = std::to_string(first) + '.' + std::to_string(value - 40 * first);
    } else {
      text += '.' + std::to_string(value);
    }
    value = 0;
  }
  return VString(text);
}

static void AppendBase128(std::string& out, uint64_t value) {
  int shift = 0;
  while (value >> (shift + 7)) shift += 7;
  for (; shift > 0; shift -= 7) out += static_cast<char>(0x80 | (value >> shift & 0x7F));
  out += static_cast<char>(value & 0x7F);
}

static void AppendHeader(std::string& out, size_t length) {
  out += static_cast<char>(kTag);
  if (length >= 0x80) {
    int lengthBytes = 1;
    while (length >> (8 * lengthBytes)) ++lengthBytes;
    out += static_cast<char>(0x80 | lengthBytes);
    for (int i = lengthBytes - 1; i > 0; --i) out += static_cast<char>(length >> (8 * i));
  }
  out += static_cast<char>(length);
}

VString VOidFromText(const char* text, bool withHeader) {
  VArray<VString> components;
  VSplitString(text, components, '.');
  if (components.GetCount() < 2) return VString();

  std::string content;
  uint64_t first = 0;
  for (size_t i = 0; i < components.GetCount(); ++i) {
    uint32_t value;
    if (!VParseUInt32(components[i].c_str(), &value)) return VString();
    if (i == 0) {
      first = value;
    } else if (i == 1) {
      if (first > 2 || (first < 2 && value >= 40)) return VString();
      AppendBase128(content, 40 * first + value);
    } else {
      AppendBase128(content, value);
    }
  }

  std::string der;
  if (withHeader) AppendHeader(der, content.size());
  return VString(der + content);
}

#include "server/actions/CompactRecord.h"

// In a text, before the characters.
enum : uint32_t { kEndOfText, kCommonText, kFirstCharacter };

void CompactRecord::Add(uint64_t number) {
  for (; number >= 0x80; number >>= 7) bytes_ += static_cast<char>(number | 0x80);
  bytes_ += static_cast<char>(number);
}

void CompactRecord::AddText(std::wstring_view text, std::wstring_view common) {
  while (!text.empty()) {
    const bool isCommon = !common.empty() && text.starts_with(common);
    Add(isCommon ? kCommonText : kFirstCharacter + static_cast<uint32_t>(text.front()));
    text.remove_prefix(isCommon ? common.size() : 1);
  }
  Add(kEndOfText);
}

uint64_t CompactRecord::Reader::Take() {
  uint64_t number = 0;
  for (int shift = 0;; shift += 7) {
    const auto byte = static_cast<uint8_t>(rest_.front());
    rest_.remove_prefix(1);
    number |= static_cast<uint64_t>(byte & 0x7F) << shift;
    if (byte < 0x80) return number;
  }
}

VUnicodeString CompactRecord::Reader::TakeText(std::wstring_view common) {
  std::wstring text;
  while (const uint64_t code = Take()) {
    if (code == kCommonText) {
      text += common;
    } else {
      text += static_cast<wchar_t>(code - kFirstCharacter);
    }
  }
  return VUnicodeString(std::wstring_view(text));
}

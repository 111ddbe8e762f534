#include "config/profile/ProfileEncodedCharacterList.h"

#include "Library/VUtils/text/Tokenize.h"
#include "config/profile/HexDigits.h"

// False unless the entry is 0x and two digits for each byte.
static bool Decode(std::wstring_view entry, std::string& bytes) {
  if (!entry.starts_with(L"0x") || entry.size() == 2 || entry.size() % 2) return false;
  for (size_t at = 2; at < entry.size(); at += 2) {
    const std::optional<uint32_t> byte = ParseHexDigits(entry.substr(at, 2));
    if (!byte) return false;
    bytes += static_cast<char>(*byte);
  }
  return true;
}

EncodedCharacterList::EncodedCharacterList(VStringArray entries) : entries_(std::move(entries)) {
  VArray<VUnicodeString> invalid;
  for (const VUnicodeString& entry : entries_) {
    std::string bytes;
    if (Decode(entry, bytes)) {
      characters_.push_back({entry, bytes});
    } else {
      invalid.Add(entry);
    }
  }
  invalid_ = VJoinStrings(invalid, L", ", nullptr, nullptr, JoinEmpty::Keep);
}

bool EncodedCharacterList::FindFirstIn(std::string_view name, VUnicodeString& entry) const {
  for (const Character& character : characters_) {
    if (name.find(character.bytes) == name.npos) continue;
    entry = character.entry;
    return true;
  }
  return false;
}

VUnicodeString EncodedCharacterList::JoinDisplayForms() const {
  VArray<VUnicodeString> entries;
  for (const Character& character : characters_) entries.Add(character.entry);
  return VJoinStrings(entries, L", ");
}

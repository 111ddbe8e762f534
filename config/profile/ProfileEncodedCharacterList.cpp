#include "config/profile/ProfileEncodedCharacterList.h"

#include "Library/VUtils/text/Hex.h"
#include "Library/VUtils/text/Tokenize.h"

// False unless the entry is 0x and two digits for each byte.
static bool Decode(std::wstring_view entry, std::string& bytes) {
  if (!entry.starts_with(L"0x") || entry.size() == 2) return false;
  bytes.resize(entry.size() / 2 - 1);
  return VHexToBytes(entry.substr(2), reinterpret_cast<uint8_t*>(bytes.data()));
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

#pragma once

#include <vector>

#include "config/profile/VProfile.h"

// Texts that file names must not contain, written as the hexadecimal bytes that they have in a
// path: «0x3a», «0xc3a9». The list keeps entries that aren't valid, and they match nothing.
class EncodedCharacterList {
 public:
  EncodedCharacterList() = default;
  explicit EncodedCharacterList(VStringArray entries);

  const VStringArray& GetEntries() const { return entries_; }
  const VUnicodeString& GetInvalidEntries() const { return invalid_; }  // with ", " between them

  // The first valid entry that occurs in a name, as it was written.
  bool FindFirstIn(std::string_view name, VUnicodeString& entry) const;
  VUnicodeString JoinDisplayForms() const;  // the valid entries, with ", " between them

  bool operator==(const EncodedCharacterList& other) const { return entries_ == other.entries_; }

 private:
  struct Character {
    VUnicodeString entry;
    std::string bytes;
  };

  VStringArray entries_;
  std::vector<Character> characters_;
  VUnicodeString invalid_;
};

using ProfileEncodedCharacterList =
    VProfile2<EncodedCharacterList, VProfileParsedList<EncodedCharacterList>>;

#pragma once

#include <vector>

#include "Library/VUtils/text/VStringArray.h"

// What stands in a block of the configuration file, «ip 10.1.2.3, access deny»: words with their
// values, in any order and case. The comma may be left out at the end of a line.
class BlockWords {
 public:
  bool Read(const VUnicodeString& block);  // false when a word has no value

  // False, with the value as it was, for a word that isn't there. Of equal ones the last counts.
  bool Take(const wchar_t* word, VUnicodeString& value);
  // The words that were not taken: unknown ones, and those given again.
  VStringArray GetRest() const;

 private:
  struct Word {
    VUnicodeString name, value;
  };
  std::vector<Word> words_;
};

#pragma once

#include <span>
#include <vector>

#include "config/profile/IParser.h"

// The syntax that all options with access lists share:
//
//   AllowUsers{ann, bob} DenyGroups{guests, domain users}
//
// A clause is a word with the block behind it, such as «AllowUsers{ann, bob}».

struct NamesList {
  bool isAllow;
  bool isGroup;
  VStringArray names;  // with their permissions, if any: «ann:perm={read}»
};
bool ReadNamesLists(std::vector<NamesList>& out, const VString& block, IParser& parser,
                    IReportMessageParams& report);
// Warns of names that are allowed beside «*». They have no effect, as all lists of one right add
// up; on other servers, each list restricts the others.
void WarnBesideEverybody(const std::vector<NamesList>& lists, const IParser& parser);

// Takes a clause apart: the word before the brace, without blanks, and the block from there on.
bool SplitClause(VUnicodeString& word, VString& block, const VUnicodeString& clause,
                 const IParser& parser, IReportMessageParams& report);

// A word of the configuration file, and the rights that it stands for.
struct RightWord {
  const wchar_t* word;
  uint32_t rights;
};
// The rights of a word, whatever its letter case; 0 for an unknown word.
uint32_t FindRights(std::span<const RightWord> words, const VUnicodeString& word);

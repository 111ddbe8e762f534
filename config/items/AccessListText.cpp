/*
 * Splits an access-list option into clauses, and each clause into its word and its names, whose
 * permissions stay attached as text. ReadNamesLists makes one list per clause in the order of the
 * file, so a word that occurs twice gives two lists. WarnBesideEverybody compares names across
 * lists and therefore needs all of them at once.
 */
#include "config/items/AccessListText.h"

#include <algorithm>
#include <iterator>

#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"
#include "config/profile/VProfileForms.h"

// «*» and «*:home», but not «*:perm={read}».
static bool AllowsAllToEverybody(const VUnicodeString& entry) {
  // Without a colon, find gives npos, which min cuts down to the length: the whole entry is then
  // the name.
  VUnicodeString whom = Unquote(entry.Left(std::min(entry.find(L':'), entry.length())));
  whom.Trim();
  return whom == L"*" && entry.find(L'=') == VUnicodeString::npos;
}

void WarnBesideEverybody(const std::vector<NamesList>& lists, const IParser& parser) {
  // Only a user list counts here; a «*» in AllowGroups doesn't.
  const auto allowsAll = [](const NamesList& list) {
    return list.isAllow && !list.isGroup && std::ranges::any_of(list.names, AllowsAllToEverybody);
  };
  if (std::ranges::none_of(lists, allowsAll)) return;
  for (const NamesList& list : lists) {
    for (const VUnicodeString& name : list.names) {
      // «ann:home» isn't meant to restrict anybody: it makes a virtual root her home.
      const bool isRestriction =
          name.find(L':') == VUnicodeString::npos || name.find(L'=') != VUnicodeString::npos;
      // Denials are passed over, as they are no permissions that «*» already gives. Beside «*»,
      // both «ann» and «ann:perm={read}» are reported, but «ann:home» isn't.
      if (!list.isAllow || !isRestriction || AllowsAllToEverybody(name)) continue;
      parser.Warn(msg::AllowedBesideAll, name);
    }
  }
}

// After a failure, `out` still holds the lists of the clauses before it, so a caller must not use
// it then.
bool ReadNamesLists(std::vector<NamesList>& out, const VString& block, IParser& parser,
                    IReportMessageParams& report) {
  static constexpr struct {
    const wchar_t* word;
    bool isAllow;
    bool isGroup;
  } kLists[] = {{L"AllowUsers", true, false},
                {L"AllowGroups", true, true},
                {L"DenyUsers", false, false},
                {L"DenyGroups", false, true}};

  VStringArray clauses;
  if (!parser.ReadList(clauses, block, report)) return false;
  for (const VUnicodeString& clause : clauses) {
    VUnicodeString word;
    VString names;
    if (!SplitClause(word, names, clause, parser, report)) return false;
    const auto* kind = std::ranges::find_if(
        kLists, [&word](const auto& list) { return word.CompareNoCase(list.word) == 0; });
    if (kind == std::end(kLists)) return parser.Fail(report, msg::AccessListUnknown, word);
    NamesList& list = out.emplace_back(NamesList{kind->isAllow, kind->isGroup, {}});
    if (!parser.ReadList(list.names, names, report, /*noSplitAfterBraces=*/true)) return false;
  }
  return true;
}

bool SplitClause(VUnicodeString& word, VString& block, const VUnicodeString& clause,
                 const IParser& parser, IReportMessageParams& report) {
  const size_t brace = clause.find(L'{');
  // A brace at the start leaves no word, and without a brace there is no block; either is
  // malformed.
  if (brace == 0 || brace == VUnicodeString::npos) {
    return parser.Fail(report, msg::MalformedStatement, parser.FindPlace(clause));
  }
  word = clause.Left(brace);
  // «DenyUsers {bob}» gives «DenyUsers» and «{bob}», so that the word compares equal to the names
  // in kLists.
  for (const wchar_t blank : {L' ', L'\t', L'\n'}) word.Remove(blank);
  block = VString(clause.Mid(brace));
  return true;
}

uint32_t FindRights(std::span<const RightWord> words, const VUnicodeString& word) {
  for (const RightWord& candidate : words) {
    if (word.CompareNoCase(candidate.word) == 0) return candidate.rights;
  }
  return 0;
}

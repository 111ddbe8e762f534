/*
 * Reports entries that are accepted but probably mistaken; nothing here refuses or changes them.
 * Warnings go through the parser, except for a late entry, whose file and line the caller passes
 * in. For a path, the search ends at the first foreign variable, so one path gives at most one
 * warning.
 */
#include "config/items/EntryWarnings.h"

#include <algorithm>
#include <cwctype>

#include "config/accounts/AccountMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

void WarnOfIgnoredWords(const VStringArray& words, const IParser& parser) {
  for (const VUnicodeString& word : words) {
    parser.Warn(msg::WordPassedOver, word);
  }
}

void WarnOfLateEntry(const VUnicodeString& whom, const ConfigPlace& place) {
  LogConfigWarning(VReportMessageParams(msg::EntryComesTooLate)
                       .With(whom)
                       .With(std::to_string(place.line))
                       .With(place.file));
}

void WarnOfWiderNetwork(const VUnicodeString& address, const VUnicodeString& wider,
                        const IParser& parser) {
  if (wider.IsEmpty()) return;
  parser.Warn(msg::NetworkIsWider, address, {wider});
}

static bool IsPartOfVariable(wchar_t ch) {
  return iswalnum(static_cast<wint_t>(ch)) || ch == L'_' || ch == L'{' || ch == L'}';
}

// The first variable in the notation of other programs, which the server doesn't replace.
static VUnicodeString FindUnknownVariable(std::wstring_view path) {
  static constexpr std::wstring_view kOfOthers = L"uUhHnN";
  // Stops before the last character, as a «%» or «$» there has nothing behind it and path[at + 1]
  // must exist.
  for (size_t at = 0; at + 1 < path.size(); ++at) {
    if (path[at] == L'%' && kOfOthers.find(path[at + 1]) != path.npos) {
      return VUnicodeString(path.substr(at, 2));
    }
    if (path[at] != L'$') continue;
    const auto begin = path.begin() + at;
    // Braces belong to the word, so «${USER}» is taken whole and differs from «$USER». In
    // «$HOME/in» the slash ends the word, which leaves the known «$HOME».
    const VUnicodeString word(
        std::wstring_view(begin, std::find_if_not(begin + 1, path.end(), IsPartOfVariable)));
    const bool isKnown = word.CompareNoCase(L"$USER") == 0 || word.CompareNoCase(L"$HOME") == 0;
    // A length of 1 is a lone «$», as in «a$/b», and names no variable.
    if (!isKnown && word.length() > 1) return word;
  }
  return {};
}

void WarnOfUnknownVariables(const VUnicodeString& path, const IParser& parser) {
  const VUnicodeString variable = FindUnknownVariable(path);
  if (variable.IsEmpty()) return;
  parser.Warn(msg::VariableUnknown, path, {variable});
}

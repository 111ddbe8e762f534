#include "config/items/EntryWarnings.h"

#include <algorithm>
#include <cwctype>
#include <utility>

#include "config/accounts/AccountMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

void WarnOfWords(const VStringArray& words, const IParser& parser, IReportMessageParams& report) {
  for (const VUnicodeString& word : words) {
    parser.Fail(report, msg::WordPassedOver, word);
    LogConfigWarning(report);
  }
}

void WarnOfLateEntry(const VUnicodeString& whom, const ConfigPlace& place) {
  LogConfigWarning(VReportMessageParams(msg::EntryComesTooLate)
                       .With(whom)
                       .With(std::to_string(place.line))
                       .With(place.file));
}

void WarnOfWiderNetwork(const VUnicodeString& address, const VUnicodeString& wider,
                        const IParser& parser, IReportMessageParams& report) {
  if (wider.IsEmpty()) return;
  parser.Fail(report, msg::NetworkIsWider, address);
  report.AddInsert(wider.c_str());
  LogConfigWarning(report);
}

// The first variable that isn't replaced, as other programs write it.
static VUnicodeString FindUnknownVariable(std::wstring_view path) {
  static constexpr std::wstring_view kOfOthers = L"uUhHnN";
  bool hadUser = false, hadHome = false;
  for (size_t at = path.find_first_of(L"$%"); at != path.npos;
       at = path.find_first_of(L"$%", at + 1)) {
    const std::wstring_view rest = path.substr(at);
    if (rest.size() > 1 && rest[0] == L'%') {
      if (kOfOthers.find(rest[1]) != kOfOthers.npos) return VUnicodeString(rest.substr(0, 2));
      continue;
    }
    if (rest.starts_with(L"$(")) return VUnicodeString(rest.substr(0, rest.find(L')') + 1));
    const auto end = std::find_if_not(rest.begin() + 1, rest.end(), [](wchar_t ch) {
      return iswalnum(static_cast<wint_t>(ch)) || ch == L'_' || ch == L'{' || ch == L'}';
    });
    const VUnicodeString word(std::wstring_view(rest.begin(), end));
    if (word.CompareNoCase(L"$USER") == 0 && !std::exchange(hadUser, true)) continue;
    if (word.CompareNoCase(L"$HOME") == 0 && !std::exchange(hadHome, true)) continue;
    if (word.length() > 1) return word;
  }
  return {};
}

void WarnOfVariables(const VUnicodeString& path, const IParser& parser,
                     IReportMessageParams& report) {
  const VUnicodeString variable = FindUnknownVariable(path);
  if (variable.IsEmpty()) return;
  parser.Fail(report, msg::VariableUnknown, path);
  report.AddInsert(variable.c_str());
  LogConfigWarning(report);
}

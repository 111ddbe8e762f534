#include "config/profile/VProfileForms.h"

#include <cerrno>
#include <cstdlib>
#include <string>

#include "Library/VUtils/text/Tokenize.h"
#include "config/profile/ProfileMessages.h"

// «5m» is read as 5.
static void WarnOfRest(const VString& text, int64_t number, const wchar_t* unit,
                       const IParser& parser, IReportMessageParams& report) {
  parser.Fail(report, msg::NumberHasNoUnit, VUnicodeString(text));
  VUnicodeString taken(std::to_string(number).c_str());
  if (*unit) taken += L' ';
  taken += unit;
  report.AddInsert(taken.c_str());
}

// Whether the text behind a number of days could mean far more days. «10y» and «3,650» would be
// read as 10 and 3, and older logs would be deleted.
static bool IsFarMore(std::string_view rest, std::wstring_view unit) {
  const size_t begin = rest.find_first_not_of(" \t");
  return unit == L"days" && begin != rest.npos &&
         std::string_view("wmqyjWMQYJ.,*'_0123456789").find(rest[begin]) != rest.npos;
}

bool ParseProfileNumber(int64_t& out, const VString& text, int base, int64_t minimum,
                        int64_t maximum, const IParser& parser, IReportMessageParams& report,
                        const wchar_t* unit) {
  char* end;
  errno = 0;
  const int64_t number = strtoll(text.c_str(), &end, base);
  if (end == text.c_str() || (*end >= '0' && *end <= '9') || IsFarMore(end, unit))
    return parser.Fail(report, VReportMessageParams(EINVAL));
  if (errno == ERANGE || number < minimum || number > maximum) {
    return parser.Fail(report, VReportMessageParams(ERANGE));
  }
  out = number;
  if (*end) WarnOfRest(text, number, unit, parser, report);
  return true;
}

VUnicodeString Unquote(VUnicodeString text) {
  const size_t length = text.length();
  const wchar_t quote = text[0];
  const bool isQuoted =
      length >= 2 && (quote == L'"' || quote == L'\'') && text.find(quote, 1) == length - 1;
  return isQuoted ? text.Mid(1, length - 2) : text;
}

bool VProfileSz::ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                            IReportMessageParams& report) const {
  // A brace further on belongs to the text: «${HOME}/shell».
  VString block = text;
  if (text[0] == '{' && !parser.ReadBlock(block, text, report)) return false;
  VArray<VUnicodeString> lines;
  VSplitString(VUnicodeString(block).c_str(), lines, L'\n');
  for (VUnicodeString& line : lines) line.Trim();
  out = VJoinStrings(lines, L" ");
  return true;
}

bool VProfileName::ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                              IReportMessageParams& report) const {
  if (!VProfileSz::ParseValue(out, text, parser, report)) return false;
  out = Unquote(out);
  return true;
}

static VUnicodeString TrimEntries(const VUnicodeString& text) {
  VArray<VUnicodeString> entries;
  VSplitString(text.c_str(), entries, L',');
  for (VUnicodeString& entry : entries) entry.Trim();
  return VJoinStrings(entries, L",", nullptr, nullptr, JoinEmpty::Keep);
}

bool VProfileJoinedList::ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                                    IReportMessageParams& report) const {
  out = VUnicodeString(text);
  if (text[0] == '{') {
    VStringArray entries;
    if (!parser.ReadList(entries, text, report, /*noSplitAfterBraces=*/true)) return false;
    out = VJoinStrings(entries, L",");
  }
  out = TrimEntries(Unquote(out));
  return true;
}

bool VProfileJoinedList::ReadValue(VProfileKey& key, const wchar_t* name,
                                   VUnicodeString& out) const {
  if (!VProfileSz::ReadValue(key, name, out)) return false;
  out = TrimEntries(out);
  return true;
}

bool VProfileMultiSz::ParseValue(VStringArray& out, const VString& text, IParser& parser,
                                 IReportMessageParams& report) const {
  if (!parser.ReadList(out, text, report)) return false;
  for (VUnicodeString& entry : out) entry = Unquote(entry);
  return true;
}

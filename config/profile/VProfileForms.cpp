#include "config/profile/VProfileForms.h"

#include <cerrno>
#include <cstdlib>
#include <string>

#include "config/profile/ProfileMessages.h"

// «5m» is 5 here, whatever its author had in mind.
static void WarnOfRest(const VString& text, int64_t number, const wchar_t* unit,
                       const IParser& parser, IReportMessageParams& report) {
  parser.Fail(report, msg::NumberHasNoUnit, VUnicodeString(text));
  VUnicodeString taken(std::to_string(number).c_str());
  if (*unit) taken += L' ';
  taken += unit;
  report.AddInsert(taken.c_str());
}

bool ParseProfileNumber(int64_t& out, const VString& text, int base, int64_t minimum,
                        int64_t maximum, const IParser& parser, IReportMessageParams& report,
                        const wchar_t* unit) {
  char* end;
  errno = 0;
  const int64_t number = strtoll(text.c_str(), &end, base);
  if (end == text.c_str() || (*end >= '0' && *end <= '9'))
    return parser.Fail(report, VReportMessageParams(EINVAL));
  if (errno == ERANGE || number < minimum || number > maximum) {
    return parser.Fail(report, VReportMessageParams(ERANGE));
  }
  out = number;
  if (*end) WarnOfRest(text, number, unit, parser, report);
  return true;
}

bool VProfileSz::ParseValue(VUnicodeString& out, const VString& text, IParser& parser,
                            IReportMessageParams& report) const {
  VString value = text;
  // A brace further on belongs to the text: «${HOME}/shell».
  if (text[0] == '{' && !parser.ReadBlock(value, text, report, true)) return false;
  out = VUnicodeString(value);
  return true;
}

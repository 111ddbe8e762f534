#include "config/profile/VProfileForms.h"

#include <cerrno>
#include <cstdlib>

bool ParseProfileNumber(int64_t& out, const VString& text, int base, int64_t minimum,
                        int64_t maximum, const IParser& parser, IReportMessageParams& report) {
  char* end;
  errno = 0;
  const int64_t number = strtoll(text.c_str(), &end, base);
  if (end == text.c_str() || (*end >= '0' && *end <= '9'))
    return parser.Fail(report, VReportMessageParams(EINVAL));
  if (errno == ERANGE || number < minimum || number > maximum) {
    return parser.Fail(report, VReportMessageParams(ERANGE));
  }
  out = number;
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

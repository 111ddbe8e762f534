#include "config/items/EntryWarnings.h"

#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

void WarnOfWords(const VStringArray& words, const IParser& parser, IReportMessageParams& report) {
  for (const VUnicodeString& word : words) {
    parser.Fail(report, msg::WordPassedOver, word);
    LogConfigWarning(report);
  }
}

void WarnOfLateEntry(const VUnicodeString& whom, const IParser& parser,
                     IReportMessageParams& report) {
  parser.Fail(report, msg::EntryComesTooLate, whom);
  LogConfigWarning(report);
}

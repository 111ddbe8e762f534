#include "config/profile/ReadConfigFile.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>

#include "Library/VUtils/log/Report.h"
#include "config/profile/ConfigFileParser.h"
#include "config/profile/ProfileMessages.h"

bool ReadConfigFile(const ConfigText& file, const TakeConfigStatement& take,
                    IReportMessageParams& report) {
  report.Reset(0);
  if (file.error != 0) {
    report.Reset(msg::ConfigFileNotOpened);
    report.AddInsert(file.path.c_str());
    report.AddMessageInsert(file.error);
    return false;
  }
  // A power cut may leave zeros in the file. Nothing behind the first of them would be read.
  const std::string_view text = file.text;
  if (const size_t zero = text.find('\0'); zero != text.npos) {
    report.Reset(msg::MalformedStatement);
    report.AddInsert(std::to_string(std::ranges::count(text.substr(0, zero), '\n') + 1).c_str());
    report.AddInsert(file.path.c_str());
    return false;
  }
  ConfigFileParser parser(file);
  VString option, value;
  while (parser.ReadStatement(option, value, report)) {
    if (!take(VUnicodeString(option), value, parser, report)) return false;
    LogConfigWarning(report);
  }
  return report.GetMessageId() == 0;
}

static std::set<std::wstring>& GetLoggedWarnings() {
  static std::set<std::wstring> texts;
  return texts;
}

void LogConfigWarning(IReportMessageParams& report) {
  if (report.GetMessageId() == 0) return;
  if (report.GetMessageId() == msg::ConfigFileError) report.SetMessageId(msg::ConfigFileWarning);
  if (GetLoggedWarnings().insert(report.GetText()).second) {
    ReportMessage(topic::kWarning, report);
  }
  report.Reset(0);
}

void ForgetConfigWarnings() {
  GetLoggedWarnings().clear();
}

#include "config/profile/IParser.h"

#include "config/profile/ProfileMessages.h"

bool IParser::Fail(IReportMessageParams& report, uint32_t id) const {
  report.Reset(id);
  AddPosition(report, GetLineNumber());
  return false;
}

bool IParser::Fail(IReportMessageParams& report, uint32_t id, const VUnicodeString& word) const {
  report.Reset(id);
  report.AddInsert(word.c_str());
  AddPosition(report, FindLine(word));
  return false;
}

bool IParser::Fail(IReportMessageParams& report, const VReportMessageParams& reason) const {
  const std::wstring text = reason.GetSingleLineTextTrimmed();
  Fail(report, msg::ConfigFileError);
  report.AddInsert(text.c_str());
  return false;
}

void IParser::AddPosition(IReportMessageParams& report, int line) const {
  report.AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(line));
  report.AddInsert(GetFileName().c_str());
}

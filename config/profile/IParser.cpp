#include "config/profile/IParser.h"

#include <algorithm>

#include "config/profile/ProfileMessages.h"

bool IParser::Fail(IReportMessageParams& report, uint32_t id) const {
  report.Reset(id);
  AddPosition(report, GetLineNumber());
  return false;
}

bool IParser::Fail(IReportMessageParams& report, uint32_t id, const VUnicodeString& word) const {
  VUnicodeString shown = word;
  shown.Replace(L'\n', L' ');
  report.Reset(id);
  report.AddInsert(shown.c_str());
  AddPosition(report, FindLine(word));
  return false;
}

bool IParser::Fail(IReportMessageParams& report, const VReportMessageParams& reason) const {
  std::wstring text = reason.GetSingleLineTextTrimmed();
  std::ranges::replace(text, L'\n', L' ');
  // What is refused stands last among its inserts.
  const auto& inserts = reason.GetInserts();
  const size_t count = inserts.GetCount();
  const int line = count == 0 ? GetLineNumber() : FindLine(inserts[count - 1]);
  report.Reset(msg::ConfigFileError);
  AddPosition(report, line);
  report.AddInsert(text.c_str());
  return false;
}

void IParser::AddPosition(IReportMessageParams& report, int line) const {
  report.AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(line));
  report.AddInsert(GetFileName().c_str());
}

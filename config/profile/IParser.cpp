#include "config/profile/IParser.h"

#include <algorithm>

#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"

static void AddInserts(IReportMessageParams& report, const ConfigPlace& place) {
  report.AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(place.line));
  report.AddInsert(place.file.c_str());
}

VReportMessageParams ConfigPlace::Describe(const VReportMessageParams& reason) const {
  if (file.IsEmpty()) return reason;
  std::wstring text = reason.GetSingleLineTextTrimmed();  // the inserts keep their line feeds
  std::ranges::replace(text, L'\n', L' ');
  VReportMessageParams message(msg::ConfigFileError);
  AddInserts(message, *this);
  return message.With(text);
}

bool IParser::Fail(IReportMessageParams& report, uint32_t id) const {
  report.Reset(id);
  AddPosition(report, GetLineNumber());
  return false;
}

bool IParser::Fail(IReportMessageParams& report, uint32_t id, const ConfigPlace& place) const {
  report.Reset(id);
  AddInserts(report, place);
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
  // In most reasons, the last insert is what is refused.
  const auto& inserts = reason.GetInserts();
  const size_t count = inserts.GetCount();
  const int line = count == 0 ? GetLineNumber() : FindLine(inserts[count - 1]);
  const VReportMessageParams message = ConfigPlace{GetFileName(), line}.Describe(reason);
  report.CopyFrom(&message);
  return false;
}

void IParser::Warn(uint32_t id, const VUnicodeString& word,
                   std::initializer_list<VUnicodeString> others) const {
  VReportMessageParams report;
  Fail(report, id, word);
  for (const VUnicodeString& insert : others) report.AddInsert(insert);
  LogConfigWarning(report);
}

void IParser::AddPosition(IReportMessageParams& report, int line) const {
  AddInserts(report, {GetFileName(), line});
}

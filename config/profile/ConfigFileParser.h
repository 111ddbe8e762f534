#pragma once

#include <vector>

#include "config/profile/ConfigText.h"
#include "config/profile/IParser.h"

// Reads a configuration file, statement by statement:
//
//   # A comment
//   OptionName value              # up to the end of the line; \# is no comment
//   OptionName ""                 # the empty value
//   OptionName { one, two         # a block goes on until its braces are closed
//                three }
//
// ReadConfigFile reads the whole file with it. Options see only its base, IParser.
class ConfigFileParser final : public IParser {
 public:
  explicit ConfigFileParser(const ConfigText& file) : file_(file) {}  // which outlives the parser

  // False at the end of the file, with the report untouched, and when the next statement is
  // malformed.
  bool ReadStatement(VString& option, VString& value, IReportMessageParams& report);

  bool ReadBlock(VString& out, const VString& value, IReportMessageParams& report) override;
  bool ReadList(VStringArray& out, const VString& value, IReportMessageParams& report,
                bool noSplitAfterBraces) override;
  bool ReadBracedItems(VStringArray& out, const VString& value, IReportMessageParams& report,
                       VStringArray* bare) override;
  // true, t, yes, y, 1, false, f, no, n or 0, in upper or lower case.
  bool ParseBool(bool& out, const VString& value, IReportMessageParams& report) override;
  // «90», «1h30m»: numbers with the units w, d, h, m and s, which the last one may lack.
  bool ParseDuration(int32_t& seconds, const VString& value, IReportMessageParams& report) override;

  const VUnicodeString& GetFileName() const override { return file_.path; }
  int GetLineNumber() const override { return lineNumber_; }
  int FindLine(const VUnicodeString& word) const override;

 private:
  bool ReadLine(VString& line);
  bool CheckEncoding(const VString& text, IReportMessageParams& report) const;

  const ConfigText& file_;
  size_t position_ = 0;  // in the text of the file
  int lineNumber_ = 0;
  std::vector<VString> lines_;  // of the statement that was read last
};

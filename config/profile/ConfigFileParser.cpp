#include "config/profile/ConfigFileParser.h"

#include <strings.h>

#include <algorithm>
#include <iterator>
#include <string_view>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"

bool ConfigFileParser::ReadLine(VString& line) {
  const VString& text = file_.text;
  if (position_ == text.length()) return false;
  const size_t end = std::min(text.find('\n', position_), text.length());
  line = text.Mid(position_, end - position_);
  line.Remove('\r');
  position_ = std::min(end + 1, text.length());
  ++lineNumber_;
  lines_.push_back(line);
  return true;
}

static bool HasWord(std::string_view line, std::string_view word) {
  const auto isPartOfWord = [&](size_t at) {
    return at < line.size() && isalnum(static_cast<unsigned char>(line[at]));
  };
  for (size_t at = line.find(word); at != line.npos; at = line.find(word, at + 1)) {
    if ((at == 0 || !isPartOfWord(at - 1)) && !isPartOfWord(at + word.size())) return true;
  }
  return false;
}

int ConfigFileParser::FindLine(const VUnicodeString& word) const {
  const VString text(word);
  const std::string_view firstLine = std::string_view(text).substr(0, text.find('\n'));
  const auto found = std::ranges::find_if(
      lines_, [firstLine](const VString& line) { return HasWord(line, firstLine); });
  const auto linesBehind = static_cast<int>(lines_.end() - found);
  return found == lines_.end() ? lineNumber_ : lineNumber_ - linesBehind + 1;
}

// Text that the locale can't decode would become an empty value.
bool ConfigFileParser::CheckEncoding(const VString& text, IReportMessageParams& report) const {
  if (text.IsEmpty() || VCountFromLocale(text.c_str(), text.length()) > 0) return true;
  return Fail(report, VReportMessageParams(msg::IllegalMultibyteSequence));
}

// Cuts the text at the first '#' without a backslash before it. Each «\#» before that becomes «#».
static void StripComment(VString& text) {
  for (size_t at = text.find('#'); at != VString::npos; at = text.find('#', at)) {
    if (at == 0 || text[at - 1] != '\\') {
      text.erase(at);
      text.TrimRight();
      return;
    }
    text.Delete(at - 1);
  }
}

bool ConfigFileParser::ReadStatement(VString& option, VString& value,
                                     IReportMessageParams& report) {
  VString line;
  do {
    lines_.clear();
    if (!ReadLine(line)) return false;
    line.TrimLeft();
  } while (line.IsEmpty() || line[0] == '#');

  const size_t end = line.find_first_of(" \t");
  if (end == VString::npos) return Fail(report, msg::MalformedStatement);
  option = line.Left(end);
  value = line.Mid(end + 1);
  value.Trim();
  if (value.IsEmpty()) {
    report.Reset(msg::OptionValueMissing);
    report.AddInsert(option.c_str());
    AddPosition(report, lineNumber_);
    return false;
  }
  StripComment(value);
  // Other programs write «Option = value». Here the «=» would belong to the value. Before a block
  // it does no harm.
  if (value.Left(2) == "= " && value.find('{') == VString::npos) {
    Fail(report, msg::MalformedStatement);
    LogConfigWarning(report);
  }
  if (value == "\"\"") value.Empty();
  return CheckEncoding(value, report);
}

// Where the block ends in this line, or npos. `depth` counts the braces that are open.
static size_t FindEnd(std::string_view line, int& depth) {
  for (size_t at = 0; at < line.size(); ++at) {
    if (line[at] == '{') ++depth;
    if (line[at] == '}' && --depth == 0) return at;
  }
  return line.npos;
}

bool ConfigFileParser::ReadBlock(VString& out, const VString& value, IReportMessageParams& report) {
  const size_t open = value.find('{');
  if (open == VString::npos) return Fail(report, msg::MissingOpenBrace);
  const int firstLine = lineNumber_;
  VString block;
  VString line = value.Mid(open + 1);  // its comment is gone already
  line.TrimLeft();
  size_t end;
  for (int depth = 1; (end = FindEnd(line, depth)) == VString::npos;) {
    block += line;
    block += '\n';
    if (!ReadLine(line)) {
      report.Reset(msg::UnclosedBlock);
      AddPosition(report, firstLine);
      return false;
    }
    line.TrimLeft();
    StripComment(line);
    if (!CheckEncoding(line, report)) return false;
  }
  block += line.Left(end);

  VString outside = value.Left(open) + line.Mid(end + 1);
  outside.Trim();
  if (outside.find_first_of("{}") != VString::npos) return Fail(report, msg::UnmatchedCloseBrace);
  if (!outside.IsEmpty() && outside != ",") {
    Warn(msg::TextOutsideBraces, VUnicodeString(outside));
  }
  out = std::move(block);
  return true;
}

// Whether an entry ends here. The comma may be left out at the end of a line, but the entry goes on
// if the next line begins with its braces.
static bool IsSeparator(std::string_view block, size_t at) {
  if (block[at] != '\n') return block[at] == ',';
  const size_t next = block.find_first_not_of(" \t\r\n", at);
  return next == block.npos || block[next] != '{';
}

bool ConfigFileParser::ReadList(VStringArray& out, const VString& value,
                                IReportMessageParams& report, bool noSplitAfterBraces) {
  out.RemoveAll();
  VString block;
  if (!ReadBlock(block, value, report)) return false;

  size_t start = 0;
  const auto addItem = [&](size_t end) {
    VUnicodeString item(block.Mid(start, end - start));
    item.Trim();
    if (!item.IsEmpty()) out.Add(item);
    start = end;
  };
  int depth = 0;
  for (size_t i = 0; i < block.length(); ++i) {
    if (block[i] == '{') ++depth;
    if (block[i] == '}' && --depth == 0 && !noSplitAfterBraces) addItem(i + 1);
    if (depth == 0 && IsSeparator(block, i)) {
      addItem(i);
      start = i + 1;
    }
  }
  addItem(block.length());
  return true;
}

bool ConfigFileParser::ReadBracedItems(VStringArray& out, const VString& value,
                                       IReportMessageParams& report, VStringArray* bare) {
  out.RemoveAll();
  VStringArray entries;
  if (!ReadList(entries, value, report, /*noSplitAfterBraces=*/false)) return false;
  for (const VUnicodeString& entry : entries) {
    if (entry[0] != L'{' || entry[entry.length() - 1] != L'}') {
      if (!bare) {
        out.RemoveAll();
        return Fail(report, msg::EntryNotInBraces, entry);
      }
      bare->Add(entry);
      continue;
    }
    VUnicodeString item = entry.Mid(1, entry.length() - 2);
    item.Trim();
    if (!item.IsEmpty()) out.Add(item);
  }
  return true;
}

bool ConfigFileParser::ParseBool(bool& out, const VString& value, IReportMessageParams& report) {
  static constexpr const char* kTrue[] = {"true", "t", "yes", "y", "1"};
  static constexpr const char* kFalse[] = {"false", "f", "no", "n", "0"};
  const auto isValue = [&](const char* word) { return value.CompareNoCase(word) == 0; };
  const bool isTrue = std::ranges::any_of(kTrue, isValue);
  if (!isTrue && std::ranges::none_of(kFalse, isValue)) return Fail(report, msg::BooleanNotValid);
  out = isTrue;
  return true;
}

static int32_t GetUnitSeconds(char unit) {
  switch (unit) {
    case 'w':
      return 7 * 24 * 3600;
    case 'd':
      return 24 * 3600;
    case 'h':
      return 3600;
    case 'm':
      return 60;
    case 's':
      return 1;
    default:
      return 0;
  }
}

// False for a text that is no duration, or one of too many seconds for the result.
static bool ReadDuration(std::string_view text, int32_t& seconds) {
  int64_t total = 0, number = 0;
  bool hasDigits = false;
  for (const char ch : text) {
    if (ch >= '0' && ch <= '9') {
      number = number * 10 + (ch - '0');
      hasDigits = true;
    } else if (const int32_t unit = GetUnitSeconds(static_cast<char>(ch | 0x20))) {
      total += number * unit;
      number = 0;
    } else {
      return false;
    }
    if (total + number > INT32_MAX) return false;
  }
  seconds = static_cast<int32_t>(total + number);
  return hasDigits;
}

bool ConfigFileParser::ParseDuration(int32_t& seconds, const VString& value,
                                     IReportMessageParams& report) {
  int32_t duration;
  if (ReadDuration(value, duration)) {
    seconds = duration;
    return true;
  }
  report.Reset(msg::DurationNotValid);
  report.AddInsert(value.c_str());
  AddPosition(report, lineNumber_);
  return false;
}

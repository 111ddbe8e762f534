#include "ftpsd/protocol/Facts.h"

#include <ctime>

#include "Library/VUtils/text/FormatText.h"
#include "ftpsd/protocol/Words.h"

using namespace SSH2;

static constexpr uint32_t kNanosecondsPerMillisecond = 1'000'000;

static constexpr struct {
  SftpFileType type;
  const char* name;
} kUnixTypes[] = {{SftpFileType::SymbolicLink, "symlink"},
                  {SftpFileType::Socket, "socket"},
                  {SftpFileType::CharacterDevice, "character"},
                  {SftpFileType::BlockDevice, "block"},
                  {SftpFileType::Fifo, "fifo"}};

// ---- Times. ----

std::string FormatFactTime(SftpAttribTime time, bool withMilliseconds) {
  tm calendar;
  if (!VTime(time.seconds).GetGmtTm(&calendar)) return {};
  if (calendar.tm_year < 1000 - 1900 || calendar.tm_year > 9999 - 1900) return {};
  char digits[16];
  std::string text(digits, strftime(digits, sizeof digits, "%Y%m%d%H%M%S", &calendar));
  if (withMilliseconds) {
    text += VFormatText(0, ".%1!03u!", time.nanoseconds / kNanosecondsPerMillisecond);
  }
  return text;
}

std::optional<SftpAttribTime> ParseFactTime(std::string_view text) {
  SftpAttribTime time;
  if (const auto seconds = TakeUpTo(text, '.')) {
    const auto milliseconds = ParseDigits((std::string(text) + "00").substr(0, 3));
    if (text.empty() || !milliseconds) return {};
    time.nanoseconds = static_cast<uint32_t>(*milliseconds) * kNanosecondsPerMillisecond;
    text = *seconds;
  }
  if (text.size() != 14 || !ParseDigits(text)) return {};

  const auto field = [text](size_t start, size_t length) {
    return static_cast<int>(*ParseDigits(text.substr(start, length)));
  };
  tm calendar{};
  calendar.tm_year = field(0, 4) - 1900;
  calendar.tm_mon = field(4, 2) - 1;
  calendar.tm_mday = field(6, 2);
  calendar.tm_hour = field(8, 2);
  calendar.tm_min = field(10, 2);
  calendar.tm_sec = field(12, 2);
  time.seconds = timegm(&calendar);
  if (FormatFactTime(time) != text) return {};  // such as February 30
  return time;
}

// ---- Writing. ----

std::string ListFactNames(uint32_t facts) {
  std::string names;
  for (const FactInfo& info : kFactTable) {
    if (facts & info.flag) names.append(info.name) += ';';
  }
  return names;
}

static std::string FormatType(SftpFileType type, const VString& name, bool isInListing) {
  if (type == SftpFileType::Regular) return "file";
  if (type == SftpFileType::Directory) {
    return isInListing && name == "." ? "cdir" : name == ".." ? "pdir" : "dir";
  }
  for (const auto& known : kUnixTypes) {
    if (known.type == type) return std::string("OS.unix=") + known.name;
  }
  return "OS.unix=unknown";
}

// Returns nothing for a fact that the file doesn't have.
static std::string FormatValue(uint32_t which, uint32_t facts, const SftpAttrib& attributes,
                               const VString& name) {
  switch (which) {
    case fact::kType:
      return FormatType(attributes.type, name, facts & fact::kInListing);
    case fact::kSize:
      if (attributes.type == SftpFileType::Directory || !attributes.Has(sftp_attr::kSize)) break;
      return std::to_string(attributes.size);
    case fact::kModify:
      if (!attributes.Has(sftp_attr::kModifyTime)) break;
      return FormatFactTime(attributes.modifyTime, facts & fact::kMilliseconds);
    case fact::kUnixMode:
      if (!attributes.Has(sftp_attr::kPermissions)) break;
      return VFormatText(0, "%1!04o!", attributes.permissions & ALLPERMS);
  }
  return {};
}

VString FormatFactEntry(uint32_t facts, const SftpAttrib& attributes, const VString& name) {
  std::string line;
  for (const FactInfo& info : kFactTable) {
    if (!(facts & info.flag)) continue;
    const std::string value = FormatValue(info.flag, facts, attributes, name);
    if (!value.empty()) line += info.name + ('=' + value) + ';';
  }
  return VString(line + ' ') + name;
}

// ---- Reading. ----

static bool ParseFact(std::string_view name, std::string_view value, ParsedFacts& facts) {
  if (IsWord(name, "modify")) {
    const auto time = ParseFactTime(value);
    if (!time) return false;
    facts.modifyTime = *time;
    facts.given |= fact::kModify;
    if (value.find('.') != value.npos) facts.given |= fact::kMilliseconds;
    return true;
  }
  const auto mode = ParseDigits(value, 8);
  if (!IsWord(name, "UNIX.mode") || !mode) return false;
  facts.mode = *mode & ALLPERMS;
  facts.given |= fact::kUnixMode;
  return true;
}

std::optional<ParsedFacts> ParseFacts(std::string_view text) {
  std::optional<std::string_view> list = TakeUpTo(text, ' ');
  if (!list) return {};
  ParsedFacts facts;
  facts.path = VString(text);
  while (!list->empty()) {
    std::string_view value = TakeField(*list, ';');
    const auto name = TakeUpTo(value, '=');
    if (!name || !ParseFact(*name, value, facts)) return {};
  }
  return facts;
}

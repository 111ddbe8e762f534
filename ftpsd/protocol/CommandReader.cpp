#include "ftpsd/protocol/CommandReader.h"

#include <utility>

#include "ftpsd/protocol/Words.h"

static constexpr char kIac = '\xFF';

bool CommandLine::MayHoldPassword() const {
  return BeginsWith(SkipSpace(verb), "PASS");
}

std::optional<CommandLine> CommandReader::Read(std::string_view& input) {
  while (!input.empty()) {
    const char byte = input.front();
    input.remove_prefix(1);
    if (line_.IsEmpty() ? TakeTelnetCommand(byte) : TakeSecondIac(byte)) continue;
    const bool isBehindCr = std::exchange(isAfterCr_, byte == '\r');
    if (isBehindCr && byte == '\0') continue;  // TELNET's mark of a CR that ends no line
    if (line_.length() == kLongestLine) isTooLong_ = true;
    if (!isTooLong_) line_.Append(byte);
    if (!isBehindCr || byte != '\n') continue;
    if (auto line = TakeLine()) return line;
  }
  return {};
}

// Returns whether the byte belongs to a TELNET command, which is IAC and one more byte. But two
// IACs stand for a byte of a name.
bool CommandReader::TakeTelnetCommand(char byte) {
  const bool isIac = byte == kIac;
  if (std::exchange(isAfterIac_, false)) return !isIac;
  isAfterIac_ = isIac;
  return isIac;
}

// Returns whether the byte is the second of two IACs. Some clients double each byte of a name that
// has IAC's value.
bool CommandReader::TakeSecondIac(char byte) {
  const bool isIac = byte == kIac;
  return std::exchange(isAfterIac_, isIac && !isAfterIac_) && isIac;
}

std::optional<CommandLine> CommandReader::TakeLine() {
  const VString whole = std::move(line_);
  line_.MakeSecure();
  if (std::exchange(isTooLong_, false)) return CommandLine{{}, {}, /*isTooLong=*/true};

  std::string_view text(whole.c_str(), whole.length() - 2);
  if (text.empty()) return {};
  // A line that begins with a blank is all verb, so that MayHoldPassword finds a PASS in it.
  const auto verb = text.starts_with(' ') ? std::nullopt : TakeUpTo(text, ' ');
  if (!verb) return CommandLine{VString(text, StringMode::Secure), {}};
  return CommandLine{VString(*verb), VString(text, StringMode::Secure)};
}

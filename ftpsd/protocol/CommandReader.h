#pragma once

#include <optional>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// One line from the client, in the client's encoding.
struct CommandLine {
  VString verb;
  VString argument;
  bool isTooLong = false;  // there is no text then

  // Also a PASS that is mistyped, and so no command at all.
  bool MayHoldPassword() const;
};

// Finds the lines in what comes over a control connection, in whatever pieces. Only CR LF ends a
// line; a CR of a name may come as CR NUL. Dropped are empty lines, and TELNET commands in front of
// a line.
class CommandReader {
 public:
  static constexpr size_t kLongestLine = 32772;  // with its CR LF

  // Takes bytes off `input` up to the end of the first line. Nothing when all were taken before.
  std::optional<CommandLine> Read(std::string_view& input);

 private:
  bool IsTelnetCommand(char byte);
  bool IsSecondIac(char byte);
  std::optional<CommandLine> TakeLine();

  VString line_{"", StringMode::Secure};
  bool isTooLong_ = false;
  bool isAfterCr_ = false;
  bool isAfterIac_ = false;
};

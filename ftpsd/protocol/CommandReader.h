#pragma once

#include <optional>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// One line from the client, in the client's encoding.
struct CommandLine {
  VString verb;
  VString argument;
  bool isTooLong = false;  // then `verb` and `argument` are empty

  // Also true for a mistyped PASS: its password mustn't be logged either.
  bool MayHoldPassword() const;
};

// Splits the bytes of a control connection into lines. Only CR LF ends a line; a CR in a name may
// come as CR NUL. Empty lines are dropped, and so are TELNET commands before a line.
class CommandReader {
 public:
  static constexpr size_t kLongestLine = 32772;  // with its CR LF

  // Takes bytes off `input` up to the end of a line, and returns the line. Returns nothing if
  // `input` ends before the line does: the next call continues it.
  std::optional<CommandLine> Read(std::string_view& input);

 private:
  bool TakeTelnetCommand(char byte);
  bool TakeSecondIac(char byte);
  std::optional<CommandLine> TakeLine();

  VString line_{"", StringMode::Secure};
  bool isTooLong_ = false;
  bool isAfterCr_ = false;
  bool isAfterIac_ = false;
};

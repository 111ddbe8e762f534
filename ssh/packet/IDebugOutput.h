#pragma once

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

// Where the SSH library traces to. A line is delivered when the sink's level is at least the line's
// (1 to 9, 9 the most detailed). Secrets never reach it.
class IDebugOutput {
 public:
  virtual ~IDebugOutput() = default;
  virtual int GetDebugLevel() const = 0;
  virtual void Output(int level, const VUnicodeString& text) = 0;

  // Formats only what will be delivered.
  template <class... Arguments>
  void Trace(int level, const wchar_t* format, const Arguments&... arguments) {
    if (GetDebugLevel() < level) return;
    VUnicodeString text;
    text.FormatMessage(format, arguments...);
    Output(level, text);
  }
};

}  // namespace SSH2

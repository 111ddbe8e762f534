#pragma once

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

// The debug level from which on a trace is shown.
enum DebugLevel : int {
  kLevelAlways = 0,
  kLevelEvents = 1,  // states, the main messages, failures
  kLevelKeepAlives = 2,
  kLevelDetails = 3,  // of key exchanges and channels
  kLevelLookups = 4,  // of the peer's host name
  kLevelServices = 5,
  kLevelServiceSearch = 7,
  kLevelPackets = 9,     // hex dumps
  kLevelTraceFile = 16,  // hex dumps also go to the trace file
};

// Receives the SSH library's traces. A trace is delivered when GetDebugLevel() is at least its
// level. Secrets never reach it.
class IDebugOutput {
 public:
  virtual ~IDebugOutput() = default;
  virtual int GetDebugLevel() const = 0;
  // Text of several lines, such as a hex dump.
  virtual void Output(int level, const VUnicodeString& text) = 0;
  // Text that stays one log record.
  virtual void OutputLine(int level, const VUnicodeString& text) { Output(level, text); }

  // Formats only what will be delivered.
  template <class... Arguments>
  void Trace(int level, const wchar_t* format, const Arguments&... arguments) {
    if (GetDebugLevel() < level) return;
    VUnicodeString text;
    text.FormatMessage(format, arguments...);
    OutputLine(level, text);
  }
};

}  // namespace SSH2

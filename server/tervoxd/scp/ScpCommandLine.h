#pragma once

#include <optional>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// A path as it stands in a command. Its last name may be a pattern, which holds "*", "?" or "[a-z]"
// outside quotes.
struct ScpPath {
  VString text;            // in UTF-8, without quotes and backslashes
  VUnicodeString pattern;  // the last name, for VMatchWildcard; empty if it is no pattern
};

// The command that a client's scp sends: «scp -r -p -t folder», or joined, «scp -rpt folder».
struct ScpCommandLine {
  bool isUpload = false;        // -t, or -f for a download
  bool isRecursive = false;     // -r: directories are sent
  bool preserves = false;       // -p: modes and times
  bool needsDirectory = false;  // -d: the target of an upload must be a directory
  std::vector<ScpPath> paths;   // an upload has one, its target

  // Empty if the command is invalid.
  static std::optional<ScpCommandLine> Parse(const VUnicodeString& text);
};

#pragma once

#include <optional>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// A path as it stands in a command. Its last name may be a pattern, which holds "*", "?" or "[a-z]"
// outside quotes.
struct ScpPath {
  VString text;            // in UTF-8, without quotes and backslashes
  VUnicodeString pattern;  // of the last name, for VMatchWildcard; empty when it is none
};

// The command that a client's scp sends: «scp -r -p -t folder», or joined, «scp -rpt folder».
struct ScpCommandLine {
  bool isUpload = false;        // -t, or -f for a download
  bool isRecursive = false;     // -r: directories are sent
  bool preserves = false;       // -p: modes and times
  bool needsDirectory = false;  // -d: the target of an upload must be one
  std::vector<ScpPath> paths;   // an upload has one, its target

  // Empty for an invalid one.
  static std::optional<ScpCommandLine> Parse(const VUnicodeString& text);
};

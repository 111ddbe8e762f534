#pragma once

#include <optional>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// The command that a client's scp sends: «scp -r -p -t folder», or joined, «scp -rpt folder».
struct ScpCommandLine {
  bool isUpload = false;        // -t, or -f for a download
  bool isRecursive = false;     // -r: directories are sent
  bool preserves = false;       // -p: modes and times
  bool needsDirectory = false;  // -d: the target of an upload must be one
  std::vector<VString> paths;   // in UTF-8; an upload has one, its target

  // Empty for an invalid one.
  static std::optional<ScpCommandLine> Parse(const VUnicodeString& text);
};

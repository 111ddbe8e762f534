#pragma once

#include "Library/VUtils/system/Paths.h"

// Moves configured paths from one folder to another, as for an installation that was moved.
// No program uses this yet, only its tests.
struct SubstituteFilenameHelper {
  VUnicodeString from, to;

  // A path that doesn't lie in `from` stays as it is.
  VUnicodeString Substitute(const VUnicodeString& path) const {
    VUnicodeString rest;
    if (path.IsEmpty() || !VMakeRelativePath(rest, from, path, /*caseSensitive=*/true)) return path;
    return rest.IsEmpty() ? to : VCombinePath(to, rest);
  }
};

#pragma once

#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths as text: nothing here looks at files. "/" separates.

// Removes empty parts, "." and each ".." with the part before it. An absolute path never climbs
// above "/"; a relative one may begin with "..", and become empty. A "/" at the end stays.
VString NormalizePath(std::string_view path);
void DropLastSlash(VString& path);  // but "/" stays

// Divides a path at its first ".." that follows a name: «a/link/../f» into «a/link» and «/f». False
// for a path without one.
bool SplitAtParent(std::string_view path, std::string_view& folder, std::string_view& rest);

// Whether the path is the directory or lies below it.
bool IsPathWithin(std::string_view path, std::string_view directory);

// Replaces the prefix `from` of an absolute path with `to`. `path` must lie within `from`.
VString MovePath(std::string_view path, std::string_view from, std::string_view to);
// Like MovePath, for servers on which backslashes separate, too: each becomes "/". The result never
// leaves `to`.
VString MoveBackslashPath(std::string_view path, std::string_view from, std::string_view to);
// Whether the path has a part "..", also between backslashes.
bool ClimbsByBackslash(std::string_view path);

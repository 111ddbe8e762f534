#pragma once

#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths as text: nothing here looks at the file system. "/" separates.

// The directory, and the name in `name`. A "/" at the end doesn't count: «/usr/bin/» gives «/usr»
// and «bin». The directory of «/usr» is «/», that of «/» and of a bare name is empty, so walks
// upwards end.
VUnicodeString VSplitPath(std::wstring_view path, VUnicodeString& name);
VString VSplitPath(std::string_view path, VString& name);
VUnicodeString VGetDirectoryPart(std::wstring_view path);
VString VGetDirectoryPart(std::string_view path);

// Here a "/" at the end does count: «/usr/bin/» gives «/usr/bin» and no name, «/» gives «/» and
// none. No program calls this yet.
void VSplitDirectoryAndName(std::wstring_view path, VUnicodeString& directory,
                            VUnicodeString& name);

// Joined by exactly one separator, also before or after an empty part.
VUnicodeString VCombinePath(std::wstring_view directory, std::wstring_view name,
                            wchar_t separator = L'/');
VString VCombinePath(std::string_view directory, std::string_view name, char separator = '/');

// What follows `base` in `target`, compared part by part; empty when they are the same. False when
// the target doesn't lie within it. An empty base gives the whole target. "\" separates here, too.
bool VMakeRelativePath(VUnicodeString& out, std::wstring_view base, std::wstring_view target,
                       bool caseSensitive);
bool VMakeRelativePath(VString& out, std::string_view base, std::string_view target,
                       bool caseSensitive);

// What follows the last "." of the whole path, directories included; empty when there is none. The
// result points into `path`.
std::wstring_view VGetExtension(std::wstring_view path, bool withDot);
std::string_view VGetExtension(std::string_view path, bool withDot);

// With "_" in place of each of the characters, to make one file name of a text.
VUnicodeString VReplaceCharacters(std::wstring_view text, std::wstring_view characters = L"/");

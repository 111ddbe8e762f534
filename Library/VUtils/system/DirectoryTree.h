#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VSecurityAttributes.h"

// Creates a directory with the parents that are missing, all with the attributes. One that exists
// is a success, with the last error EEXIST.
bool CreateDirectoryTree(const wchar_t* path, const VSecurityAttributes* attributes = nullptr);
bool CreateDirectoryTree(const char* nativePath, const VSecurityAttributes* attributes = nullptr);
// Whether the directory, or the nearest one above it that exists, is writable. Changes nothing; the
// last error says why not.
bool CanCreateDirectoryTree(const wchar_t* path);

// Removes a directory and all that it holds. Links are removed, never followed. The first entry
// that can't be removed ends it; the rest stays. What another process moves out of it meanwhile is
// left alone.
bool RemoveDirectoryTree(const wchar_t* path);
bool RemoveDirectoryTree(const char* nativePath);
// The same for a name in a directory that is open.
bool RemoveDirectoryTreeAt(int parent, const char* name);

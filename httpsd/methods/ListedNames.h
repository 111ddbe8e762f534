#pragma once

#include "server/vfs/DirectoryReader.h"

enum class Parent { Hidden, Shown };  // the entry ".."

// Whether a listing of the directory shows a name: all but ".", and in the list of the user's roots
// that of the browser client's folder.
DirectoryReader::Filter GetListedNames(const VirtualFileSystem& files, std::string_view path,
                                       Parent parent);

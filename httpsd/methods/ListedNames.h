#pragma once

#include "server/vfs/DirectoryReader.h"

enum class Parent { Hidden, Shown };  // the entry ".."

// Whether a listing of the directory shows a name. It hides ".", and in the list of the user's
// roots ".config", the browser client's folder.
DirectoryReader::Filter GetListedNames(const VirtualFileSystem& files, std::string_view path,
                                       Parent parent);

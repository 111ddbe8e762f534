#pragma once

#include "server/vfs/DirectoryReader.h"

enum class Parent { Hidden, Shown };  // the entry ".."

// What a listing of the directory shows: all names but "." and, among the user's roots, that of the
// browser client's folder.
DirectoryReader::Filter GetListedNames(const VirtualFileSystem& files, std::string_view path,
                                       Parent parent);

#pragma once

#include "server/vfs/DirectoryReader.h"

enum class Parent { Hidden, Shown };  // the entry ".."

// Returns the filter for the names that a listing of the directory shows. It hides ".", and in the
// list of the user's roots ".config", the browser client's folder.
DirectoryReader::Filter MakeListedNamesFilter(const VirtualFileSystem& files, std::string_view path,
                                              Parent parent);

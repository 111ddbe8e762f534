#pragma once

#include <string>

#include "server/vfs/VirtualFileSystem.h"

// Deletes a file, or a directory with all that it holds. No link is followed. It stops at the first
// failure.
struct Deletion {
  static Deletion Run(VirtualFileSystem& files, std::string_view path);

  Status status;
  std::string member = {};  // the member or directory that couldn't be deleted; empty for a file
  // For a file that failed with EACCES: a text that says whether the virtual root's or the file
  // system's permissions refused. Else empty.
  std::wstring refusedBy = {};
};

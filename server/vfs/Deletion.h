#pragma once

#include <string>

#include "server/vfs/VirtualFileSystem.h"

// Deletes a name in the user's file system, and of a directory first all that it holds. No link is
// followed. It stops at the first failure.
struct Deletion {
  static Deletion Run(VirtualFileSystem& files, std::string_view path);

  Status status;
  std::string member = {};   // where it failed, within a directory or at the directory itself
  std::wstring reason = {};  // whose permissions a file lacked, where that is known
};

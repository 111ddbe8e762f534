#pragma once

#include <sys/stat.h>

#include <functional>

#include "Library/VUtils/system/VFile.h"
#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"

// Where a copy goes, and what it gets.
struct CopyTarget {
  int folder;        // open
  const char* name;  // in that folder
  mode_t mode;
  std::function<bool(int file)> setAttributes;
  // Opens the file that has the name already, so that the copy replaces it. Without this function
  // the copy fails with EEXIST.
  std::function<bool(VFile& existing)> openExisting = {};
};

// Copies all of an open regular file. After a failure no new file is left, unless only its close
// has failed. If the session ends meanwhile, a small file is still copied, and a large one fails
// with ECANCELED.
Status CopyOpenFile(VFile& source, const struct stat& status, const CopyTarget& target,
                    const IClientSession& session);

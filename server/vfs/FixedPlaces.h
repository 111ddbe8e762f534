#pragma once

#include <sys/stat.h>

#include <optional>

#include "server/vfs/LocalAccess.h"
#include "server/vfs/RenameLock.h"

// For renames and hard links: finds out where the file and its new name lie now, and keeps them
// there while the rules are checked and the system call is made. Other processes may have renamed
// folders since the client's paths were resolved.
//
// As long as this object lives, no other session moves a folder of this file system into another
// one. But if the file and its new name lie in the same folder, nothing is locked: they can only
// move together.
class FixedPlaces {
 public:
  FixedPlaces(const HeldName& file, const HeldName& newName);

  // False with the last error: EBUSY if the moves of other sessions take too long.
  explicit operator bool() const { return isFixed_; }
  const VString& GetFilePath() const { return filePath_; }
  const VString& GetNewPath() const { return newPath_; }
  const struct stat& GetFileStatus() const { return status_; }

 private:
  std::optional<RenameLock> lock_;
  bool isFixed_ = false;
  VString filePath_, newPath_;
  struct stat status_ = {};
};

#pragma once

#include <sys/stat.h>

#include <optional>

#include "server/vfs/LocalAccess.h"
#include "server/vfs/RenameLock.h"

// Where a file and the new name that it is to get lie, while the rules about these places are asked
// and the system call is made. Other processes may have renamed folders since the paths were
// looked up. If the two lie in different folders, no other session moves a folder in their file
// system as long as this object lives.
class FixedPlaces {
 public:
  FixedPlaces(const HeldName& file, const HeldName& newName);

  explicit operator bool() const { return isFixed_; }  // false with the last error
  const VString& GetFilePath() const { return filePath_; }
  const VString& GetNewPath() const { return newPath_; }
  const struct stat& GetStatus() const { return status_; }  // of the file

 private:
  std::optional<RenameLock> lock_;
  bool isFixed_ = false;
  VString filePath_, newPath_;
  struct stat status_ = {};
};

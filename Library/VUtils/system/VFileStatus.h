#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VTime.h"

// What the system knew about a path when it was asked. A failure leaves its cause in the last error
// and a record of zeros.
class VFileStatus {
 public:
  explicit VFileStatus(const wchar_t* path, bool noFollow = false);
  explicit VFileStatus(const char* nativePath, bool noFollow = false);

  bool Exists() const { return exists_; }
  bool IsDirectory() const { return S_ISDIR(status_.st_mode); }
  bool IsRegularFile() const { return S_ISREG(status_.st_mode); }
  uint64_t GetSize() const { return static_cast<uint64_t>(status_.st_size); }
  VFileTime GetLastWriteTime() const { return VTimeToFileTime(status_.st_mtime); }
  const struct stat& GetStat() const { return status_; }

 private:
  void Query(const char* nativePath, bool noFollow);

  bool exists_ = false;
  struct stat status_ = {};
};

// Whether two records are of the same file, which nobody has written to in between. To the
// nanosecond, and by inode: an edit may keep the second and the size.
bool IsSameVersion(const struct stat& one, const struct stat& other);

// Whether a file is root's and grants nothing to anybody else, as one must be that decides who may
// log in or holds secrets.
bool IsRootOnly(const struct stat& status);

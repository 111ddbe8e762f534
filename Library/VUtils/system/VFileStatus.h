#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VTime.h"

// The result of stat() for a path. After a failure it is all zeros, and the last error has the
// cause.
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

inline bool IsSameFile(const struct stat& one, const struct stat& other) {
  return one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

// Whether two records are of the same file, and it wasn't written to in between. Compares inodes
// and nanoseconds, as an edit may keep the second and the size.
bool IsSameVersion(const struct stat& one, const struct stat& other);

// Whether root owns the file and neither group nor others have any permission. Required of files
// that hold secrets or decide who may log in.
bool IsRootOnly(const struct stat& status);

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

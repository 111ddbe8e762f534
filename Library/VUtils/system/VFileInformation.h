#pragma once

#include <sys/stat.h>

#include "Library/VUtils/system/VTime.h"

// A file as a search finds it: its name, and the record that the system keeps of it.
// No program uses this yet, only its tests.
class VFileInformation {
 public:
  VFileInformation() = default;
  VFileInformation(const struct stat& status, const VUnicodeString& name)
      : status_(status), name_(name) {}
  VFileInformation(mode_t mode, VFileTime lastAccess, VFileTime lastWrite, uint64_t size,
                   const VUnicodeString& name);

  bool IsDirectory() const { return S_ISDIR(status_.st_mode); }
  bool IsSymbolicLink() const { return S_ISLNK(status_.st_mode); }
  mode_t GetMode() const { return status_.st_mode; }
  uint64_t GetSize() const { return static_cast<uint64_t>(status_.st_size); }
  VFileTime GetLastAccessTime() const { return VTimeToFileTime(status_.st_atime); }
  VFileTime GetLastWriteTime() const { return VTimeToFileTime(status_.st_mtime); }
  const VUnicodeString& GetName() const { return name_; }
  void SetName(const VUnicodeString& name) { name_ = name; }

 private:
  struct stat status_ = {};
  VUnicodeString name_;
};

// Follows links. False for a path that doesn't exist or, where one is required, is no directory.
bool VGetFileInformation(const wchar_t* path, VFileInformation& out, bool requireDirectory);

// Splits a path into the part of it that exists as a directory and the rest. False when none does.
bool VFindExistingDirectory(const wchar_t* path, VUnicodeString& existing, VUnicodeString& rest);

#pragma once

#include <sys/stat.h>

#include <string>

#include "Library/VUtils/system/VFile.h"

// Every local path that a client names is opened through here, and the system calls then work on
// the descriptor. So they work on the file that was checked, whatever another process renames
// meanwhile. The last error tells why a call has failed.
//
// Opening a FIFO for reading or writing fails with ENXIO, as it could block. Files in the session's
// own directory in /proc fail with EACCES: they would show the daemon's memory layout and
// descriptors.

enum class Links {
  Follow,
  Refuse,  // for a path that was resolved and checked: a symbolic link in it fails with ELOOP
};

VFile::OpenFunction GetOpenFunction(Links links);  // opens paths for a VFile

// Opens a name in an open directory, following no link. Returns the descriptor, or -1.
int OpenMember(int folder, const char* name, int flags, struct stat& status);

// An O_PATH descriptor of a file of any type.
class HeldFile {
 public:
  // With O_NOFOLLOW in `flags`, the last name may be a link, which is then held itself.
  HeldFile(const VString& path, Links links, int flags = 0);
  // Holds what has this name in the folder. If that is a link, the link itself is held.
  HeldFile(const HeldFile& folder, const std::string& name, int flags = 0);
  ~HeldFile();  // keeps the last error
  HeldFile(const HeldFile& other);
  HeldFile& operator=(const HeldFile&) = delete;

  explicit operator bool() const { return descriptor_ != -1; }
  int GetDescriptor() const { return descriptor_; }
  const struct stat& GetStatus() const { return status_; }  // as it was when it was opened
  std::string GetProcPath() const;  // for system calls that take no O_PATH descriptor

 private:
  int descriptor_ = -1;
  struct stat status_ = {};
};

// The last name of an absolute path and the open directory that holds it, for the *at calls.
class HeldName {
 public:
  HeldName(const VString& path, Links links);

  explicit operator bool() const { return folder_ && !name_.empty(); }
  int GetFolder() const { return folder_.GetDescriptor(); }
  // If the path ends in "/", so does the name: then the system creates, deletes and renames
  // directories only.
  const char* GetName() const { return name_.c_str(); }
  // Without a "/" at the end, for calls that would follow a link because of it.
  std::string GetBareName() const { return name_.substr(0, name_.find('/')); }
  // Where the name lies now: another process may have renamed folders above it. Empty if the system
  // can't tell.
  VString GetPath() const;

 private:
  const HeldFile folder_;
  std::string name_;
};

// The path that an open file has now. Empty if the name by which it was opened has been deleted,
// though it may have other hard links.
VString FindCurrentPath(const VFile& file);

// Only a regular file is sure to end: /dev/zero would be hashed or copied for ever. False with the
// last error EISDIR or EINVAL.
bool IsRegularFile(const VFile& file);

#pragma once

#include <sys/stat.h>

#include <string>

#include "Library/VUtils/system/VFile.h"

// Every local path that a client names is opened through here, and the system calls then work on
// the descriptor. So they work on what was checked, whatever another process renames meanwhile.
// Failures leave their cause in the last error.
//
// Nothing here blocks on a FIFO, which fails with ENXIO, and nothing reaches the session's own
// directory in /proc, which would show the daemon's memory layout and descriptors.

enum class Links {
  Follow,
  Refuse,  // for a path that was resolved and checked: a symbolic link in it fails with ELOOP
};

VFile::Opener GetOpener(Links links);
// For regular files alone; others fail with EISDIR or EINVAL.
VFile::Opener GetRegularFileOpener(Links links);

// The same for the names in directories that are open. It follows no link, and spares the many
// files of a tree system calls.
class MemberOpener {
 public:
  // The descriptor, or -1.
  int Open(int folder, const char* name, int flags, struct stat& status);

 private:
  dev_t harmless_ = 0;  // a volume that isn't /proc
};

// An O_PATH descriptor of a file of any type.
class HeldFile {
 public:
  // With O_NOFOLLOW in `flags`, a link that is the last name is held itself.
  HeldFile(const VString& path, Links links, int flags = 0);
  // A name in that folder. A link is held itself.
  HeldFile(const HeldFile& folder, const std::string& name, int flags = 0);
  ~HeldFile();  // keeps the last error
  HeldFile(const HeldFile& other);
  HeldFile& operator=(const HeldFile&) = delete;

  explicit operator bool() const { return descriptor_ != -1; }
  int GetDescriptor() const { return descriptor_; }
  std::string GetPath() const;  // leads to the held file, for calls that take no such descriptor

 private:
  int descriptor_ = -1;
};

// The last name of an absolute path and the open directory that holds it, for the *at calls.
class HeldName {
 public:
  HeldName(const VString& path, Links links);

  explicit operator bool() const { return folder_ && !name_.empty(); }
  int GetFolder() const { return folder_.GetDescriptor(); }
  // With the "/" that the path ended in: creating, deleting and renaming then need a directory.
  const char* GetName() const { return name_.c_str(); }
  // Without it, for calls that would follow a link because of it.
  std::string GetBareName() const { return name_.substr(0, name_.find('/')); }
  // Where it lies by now: somebody may have renamed folders above it. Empty when nobody can tell.
  VString GetPath() const;

 private:
  const HeldFile folder_;
  std::string name_;
};

// The path that an open file has by now. Empty when it has been deleted under the name by which it
// was opened, though it may have others.
VString FindPresentPath(const VFile& file);

// Whether two open folders, whose numbers are equal, are one. Some file systems hand on the numbers
// of several disks below them. There a folder has one path, but a bind mount may show it elsewhere.
bool AreSameFolder(int a, int b);

// Only a regular file is sure to end: /dev/zero would be hashed or copied for ever. False with
// EISDIR or EINVAL.
bool IsRegularFile(const VFile& file);

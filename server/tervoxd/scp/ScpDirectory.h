#pragma once

#include "server/tervoxd/scp/ScpCommandLine.h"
#include "server/vfs/VirtualFileSystem.h"

// The entries of a directory, one after the other; "." and ".." aren't among them.
class ScpDirectory {
 public:
  Status Open(VirtualFileSystem& files, const VString& path);
  const VString& GetPath() const { return path_; }

  // Null at the end. If it came too early, `status` says why.
  const DirectoryEntry* Next(Status& status);

 private:
  Status ReadEntries();

  const IClientSession* session_ = nullptr;
  VString path_;
  VUnknownPointer<IDirectoryHandle> handle_;
  std::vector<DirectoryEntry> entries_;  // the latest that were read
  size_t next_ = 0;                      // among them
  bool isLast_ = false;                  // no others come
};

// The files that a pattern stands for; none for a path without one.
enum class Case { Matters, IsIgnored };
std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters);

#pragma once

#include "server/vfs/VirtualFileSystem.h"

// Reads the entries of an open directory one by one, and closes its handle at the end. Callers may
// walk through a tree for hours, so reading ends with the session.
class DirectoryReader {
 public:
  using Filter = std::function<bool(std::string_view name)>;  // whether the entry is wanted
  static bool IsMember(std::string_view name) { return name != "." && name != ".."; }

  DirectoryReader(const VirtualFileSystem& files, HandlePointer directory,
                  Filter isWanted = IsMember);
  ~DirectoryReader();
  DirectoryReader(const DirectoryReader&) = delete;
  DirectoryReader& operator=(const DirectoryReader&) = delete;

  const DirectoryEntry* Next();  // valid until the next call; null at the end
  Status GetEndStatus() const;   // success at the directory's end, else why the reading stopped

 private:
  const IClientSession& session_;
  const HandlePointer directory_;
  const Filter isWanted_;
  std::vector<DirectoryEntry> batch_;
  size_t next_ = 0;
  Status status_;
};

// How many levels of a tree a walk may go down. Below them it fails with ELOOP: mounts can make a
// cycle, and each level holds a handle.
inline constexpr int kDeepestTree = 256;

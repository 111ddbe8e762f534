#pragma once

#include <string>

#include "server/vfs/VirtualFileSystem.h"

// The entries of an open directory, one by one, without "." and, among the user's roots, the
// browser client's folder. It closes the handle. Trees may take hours: with the session the reading
// ends.
class DirectoryReader {
 public:
  enum class Parent { Hidden, Shown };  // the entry ".."
  DirectoryReader(const VirtualFileSystem& files, HandlePointer directory, std::string_view path,
                  Parent parent = Parent::Hidden);
  ~DirectoryReader();
  DirectoryReader(const DirectoryReader&) = delete;
  DirectoryReader& operator=(const DirectoryReader&) = delete;

  const DirectoryEntry* Next();  // it is there until the next call; null at the end
  Status GetEndStatus() const;   // a failure when that end was not the directory's

 private:
  bool IsHidden(std::string_view name) const;

  const IClientSession& session_;
  const HandlePointer directory_;
  const bool isListOfRoots_;
  const Parent parent_;
  std::vector<DirectoryEntry> batch_;
  size_t next_ = 0;
  Status status_;
};

// Walks through trees end here with ELOOP: mounts can make a cycle, and each level holds a handle.
inline constexpr int kDeepestTree = 256;

#pragma once

#include <optional>

#include "server/vfs/TreeWalk.h"

// Copies a directory to a new name. Nothing is ever overwritten: all goes to the directories that
// the copy has made, whatever has their names by then. No link is copied, nor what it leads to.
class VirtualFileSystem::TreeCopy : private TreeWalk {
 public:
  TreeCopy(VirtualFileSystem& files, const RealPath& from, const RealPath& to,
           const CopyOptions& options);

  // The copy gets `name` in that folder, which is where `to` leads.
  Status Run(OpenFolder& source, int folder, const char* name) {
    return CopyDirectory(source, folder, name);
  }

 private:
  Status CopyDirectory(OpenFolder& source, int folder, const char* name);
  bool IsOurs(OpenFolder& made, const struct stat& status, int folder) const;
  Status CopyMembers(OpenFolder& source, int target);
  Status CopySubdirectory(int folder, const char* name, int target);
  Status CopyFile(int folder, const char* name, int target);
  Status ExplainUnopened() const;
  Status LeaveOut() const;

  const RealPath target_;
  const CopyOptions& options_;
  const bool hasNameRules_;
  const uid_t owner_;
  const bool keepsTimes_;
  std::optional<struct stat> copy_;  // its top, which may lie in the source
};

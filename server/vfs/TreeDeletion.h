#pragma once

#include "server/vfs/TreeWalk.h"

// Deletes a directory with all that it holds, and fires the triggers of each member. It ends at the
// first failure. What somebody else has deleted meanwhile is none.
class VirtualFileSystem::TreeDeletion : private TreeWalk {
 public:
  // With `check`, only files that it succeeds for.
  TreeDeletion(VirtualFileSystem& files, const RealPath& top, VersionCheck check = {})
      : TreeWalk(files, top), check_(std::move(check)) {}

  // The top is `name` in that folder.
  Status Run(int folder, const char* name) {
    BeginIn(folder);
    return DeleteDirectory(folder, name);
  }
  Status RunOnFile(int folder, const char* name);
  using TreeWalk::GetPosition;

 private:
  Status DeleteDirectory(int folder, const char* name);
  Status DeleteSuccessor(int folder, const char* name, const Status& failure);
  Status DeleteMembers(OpenFolder& directory);
  Status DeleteFile(int folder, const char* name, bool isAllowed);
  Status UnlinkVersion(int folder, const char* name) const;

  const VersionCheck check_;
};

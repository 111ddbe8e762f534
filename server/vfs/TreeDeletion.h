#pragma once

#include "server/vfs/TreeWalk.h"

// Deletes a directory with all that it holds, and fires the triggers of each member. It ends at the
// first failure. What somebody else has deleted meanwhile is none.
class VirtualFileSystem::TreeDeletion : private TreeWalk {
 public:
  // `spared` is a directory that must not go, wherever it lies by now.
  TreeDeletion(VirtualFileSystem& files, const RealPath& top, const struct stat* spared = nullptr)
      : TreeWalk(files, top), spared_(spared) {}

  // `top` is `name` in that folder. It may be a link, which is deleted itself.
  Status Run(int folder, const char* name) { return DeleteDirectory(folder, name); }
  using TreeWalk::GetPosition;

 private:
  Status DeleteDirectory(int folder, const char* name);
  Status DeleteSuccessor(int folder, const char* name, const Status& failure);
  Status DeleteMembers(OpenFolder& directory);
  Status DeleteFile(int folder, const char* name, bool isAllowed);

  const struct stat* const spared_;
};

#pragma once

#include "server/vfs/TreeWalk.h"

// Deletes a directory with all that it holds, and fires the triggers of each member. It ends at the
// first failure. If another user has deleted a member meanwhile, that is no failure.
class VirtualFileSystem::TreeDeletion : private TreeWalk {
 public:
  // `failed` gets the member that couldn't be deleted, as «/a/b» below `top`.
  static Status Run(VirtualFileSystem& files, const RealPath& top, VString& failed);

 private:
  TreeDeletion(VirtualFileSystem& files, const RealPath& top)
      : TreeWalk(files, top, /*whenMoved=*/{}) {}

  Status DeleteDirectory(int folder, const char* name);
  Status DeleteMembers(OpenFolder& directory);
  Status Report(TriggerEvent event, const Status& status);
};

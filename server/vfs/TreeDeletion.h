#pragma once

#include <cerrno>

#include "server/vfs/TreeWalk.h"

// Deletes a directory with all that it holds, logs the members and fires their triggers. It ends at
// the first failure. If another user has deleted a member meanwhile, that is no failure.
class VirtualFileSystem::TreeDeletion : private TreeWalk {
 public:
  TreeDeletion(VirtualFileSystem& files, const RealPath& top) : TreeWalk(files, top) {}
  ~TreeDeletion() { LogDeleted(); }

  // The top is `name` in that folder.
  Status Run(int folder, const char* name) {
    const std::string path = FindFolderPath(folder);
    if (!path.empty()) SetPath((path == "/" ? "" : path) + "/" + name);
    const Status deleted = DeleteDirectory(folder, name);
    // The tree is still there if another process has moved a folder above it.
    return deleted && !LiesAt(folder, path) ? Status(EACCES) : deleted;
  }
  using TreeWalk::GetPosition;

 private:
  Status DeleteDirectory(int folder, const char* name);
  Status DeleteSuccessor(int folder, const char* name, const Status& failure);
  Status DeleteMembers(OpenFolder& directory);
  Status DeleteFile(int folder, const char* name, bool isAllowed);
  void Report(TriggerEvent event, const Status& status);
  void LogDeleted();

  std::string deleted_;  // the names that aren't logged yet
};

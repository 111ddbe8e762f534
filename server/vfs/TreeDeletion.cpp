/*
 * Deletes a local directory tree depth first. DeleteTree resolves the path and Run checks the top;
 * then DeleteDirectory and DeleteMembers call each other down the tree, and a directory is removed
 * after its members. They share the walk's position, which gives the place for rights and triggers
 * and, after a failure, still names the member that failed.
 */
#include "server/vfs/TreeDeletion.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// If another user has deleted the member meanwhile, that is no failure.
Status VirtualFileSystem::TreeDeletion::Report(TriggerEvent event, const Status& status) {
  // Returns before the trigger, since this session has deleted nothing.
  if (status.GetId() == ENOENT) return {};
  FireTrigger(event, status, GetPlace());
  return status;
}

Status VirtualFileSystem::TreeDeletion::DeleteMembers(OpenFolder& directory) {
  // Asked once, while the position is still the folder itself. Without the right, the first member
  // that isn't a directory ends the deletion, but subdirectories listed before it may already be
  // gone.
  const bool mayDeleteFiles = files_.HasRights(GetPlace(), root_right::kDeleteFile);
  const int folder = directory.GetDescriptor();
  return ForEach(directory, [&](const char* name, mode_t type) {
    if (type == S_IFDIR) return DeleteDirectory(folder, name);
    return Report(
        TriggerEvent::FileDelete,
        mayDeleteFiles ? Status::FromSystemResult(Unlink(folder, name) == 0) : Status(EACCES));
  });
}

Status VirtualFileSystem::TreeDeletion::DeleteDirectory(int folder, const char* name) {
  constexpr uint32_t kEmptying = root_right::kListDirectory | root_right::kDeleteDirectory;
  if (!files_.HasRights(GetPlace(), kEmptying)) return Status(EACCES);

  struct stat opened;
  OpenFolder directory = Open(folder, name, opened);
  if (!directory) {
    const Status status = Status::FromSystemResult(false);
    return status.GetId() == ENOENT ? Status() : status;
  }
  // Success doesn't prove that the directory is empty: ForEach also ends with success when the
  // directory was moved away.
  if (const Status emptied = DeleteMembers(directory); !emptied) return emptied;
  // If another process has moved the parent folder elsewhere, what it holds is left alone.
  if (!LiesAt(folder, std::string(VGetDirectoryPart(VString(GetPath()))))) return {};
  // AT_REMOVEDIR takes only an empty directory, so a member created meanwhile makes this fail
  // instead of being lost.
  return Report(TriggerEvent::FolderDelete,
                Status::FromSystemResult(unlinkat(folder, name, AT_REMOVEDIR) == 0));
}

Status VirtualFileSystem::TreeDeletion::Run(VirtualFileSystem& files, const RealPath& top,
                                            VString& failed) {
  if (!files.IsLocal(top)) return Status(msg::CallNotImplemented);
  if (files.IsRootItself(top)) return Status(EACCES);
  const HeldName name(top.GetTarget(), GetLinkRule(files));
  if (!name) return Status::FromSystemResult(false);

  TreeDeletion deletion(files, top);
  const std::string parent = FindOpenPath(name.GetFolder());
  const Status deleted = deletion.DeleteDirectory(name.GetFolder(), name.GetBareName().c_str());
  // A failure below «/a» at «b» leaves the position at "/a/b", because ForEach cuts names off only
  // after success. After a complete walk it is empty.
  failed = FromSystemPath(deletion.GetPosition());
  // If another process has moved a folder above the tree, the walk has ended early without a
  // failure, and the tree is still there.
  return deleted && !LiesAt(name.GetFolder(), parent) ? Status(EACCES) : deleted;
}

Status VirtualFileSystem::DeleteTree(const VString& path, VString& failed) {
  Status status;
  RealPath top;
  WorkOn(path, Expected::NameItself, 0, [&](const Status& found, const RealPath& at) {
    top = at;
    status = found ? TreeDeletion::Run(*this, at, failed) : found;
  });
  if (status) LogChange(msg::DirectoryDeleted, top);
  return status;
}

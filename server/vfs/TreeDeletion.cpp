#include "server/vfs/TreeDeletion.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Many names share a record, as one for each would take as long as the deletion. The caller logs
// the top.
void VirtualFileSystem::TreeDeletion::Report(TriggerEvent event, const Status& status) {
  constexpr size_t kLongestRecord = 1000;
  FireTrigger(event, status, GetPlace());
  if (!status || GetPosition().empty()) return;
  if (deleted_.size() + GetPosition().size() > kLongestRecord) LogDeleted();
  deleted_ += deleted_.empty() ? "'" : ", '";
  for (const char c : GetPosition().substr(1)) deleted_.append(c == '\'' ? 2 : 1, c);
  deleted_ += "'";
}

void VirtualFileSystem::TreeDeletion::LogDeleted() {
  if (deleted_.empty()) return;
  const RealPath names = {.path = FromSystemPath(deleted_), .root = top_.root, .target = {}};
  RunAsSelf([&] { files_.LogChange(msg::MembersDeleted, top_, &names); });
  deleted_.clear();
}

Status VirtualFileSystem::TreeDeletion::DeleteFile(int folder, const char* name, bool isAllowed) {
  const Status status =
      isAllowed ? Status::FromSystemResult(Unlink(folder, name) == 0) : Status(EACCES);
  if (status.GetId() == ENOENT) return {};
  if (status.GetId() != EISDIR) Report(TriggerEvent::FileDelete, status);
  return status;
}

Status VirtualFileSystem::TreeDeletion::DeleteMembers(OpenFolder& directory) {
  const bool mayDeleteFiles = files_.HasRights(GetPlace(), root_right::kDeleteFile);
  const int folder = directory.GetDescriptor();
  return ForEach(directory, [&](const char* name, mode_t type) {
    if (type != S_IFDIR) {
      const Status status = DeleteFile(folder, name, mayDeleteFiles);
      if (status.GetId() != EISDIR) return status;
    }
    return DeleteDirectory(folder, name);
  });
}

// After a directory couldn't be deleted: another user may have deleted it, or put a file or a link
// in its place.
Status VirtualFileSystem::TreeDeletion::DeleteSuccessor(int folder, const char* name,
                                                        const Status& failure) {
  if (failure.GetId() == ENOENT) return {};
  if (failure.GetId() != ENOTDIR) return failure;
  return DeleteFile(folder, name, files_.HasRights(GetPlace(), root_right::kDeleteFile));
}

Status VirtualFileSystem::TreeDeletion::DeleteDirectory(int folder, const char* name) {
  constexpr uint32_t kEmptying = root_right::kListDirectory | root_right::kDeleteDirectory;
  if (!files_.HasRights(GetPlace(), kEmptying)) return Status(EACCES);

  struct stat opened;
  OpenFolder directory = Open(folder, name, opened);
  if (!directory) return DeleteSuccessor(folder, name, Status::FromSystemResult(false));
  if (const Status emptied = DeleteMembers(directory); !emptied) return emptied;
  if (!LiesAt(folder, std::string(VGetDirectoryPart(VString(GetPath()))))) return {};

  const Status status = Status::FromSystemResult(unlinkat(folder, name, AT_REMOVEDIR) == 0);
  const bool isReplaced = status.GetId() == ENOENT || status.GetId() == ENOTDIR;
  if (isReplaced) return DeleteSuccessor(folder, name, status);
  Report(TriggerEvent::FolderDelete, status);
  return status;
}

Status VirtualFileSystem::DeleteTree(const VString& path, VString& failed) {
  Status status;
  RealPath top;
  WorkOn(path, Place::NameItself, 0, [&](const Status& found, const RealPath& at) {
    top = at;
    if (!found) return void(status = found);
    if (!IsLocal(at)) return void(status = Status(msg::CallNotImplemented));
    if (IsRootItself(at)) return void(status = Status(EACCES));
    const HeldName name(at.GetTarget(), GetLinkRule(*this));
    if (!name) return void(status = Status::FromSystemResult(false));
    TreeDeletion deletion(*this, at);
    status = deletion.Run(name.GetFolder(), name.GetBareName().c_str());
    failed = FromSystemPath(deletion.GetPosition());
  });
  if (status) LogChange(msg::DirectoryDeleted, top);
  return status;
}

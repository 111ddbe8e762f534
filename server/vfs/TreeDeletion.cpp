#include "server/vfs/TreeDeletion.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Whoever opens the file to upload meanwhile waits, and makes a new one if it is gone.
Status VirtualFileSystem::TreeDeletion::UnlinkVersion(int folder, const char* name) const {
  struct stat found;
  const auto look = [&] {
    if (fstatat(folder, name, &found, AT_SYMLINK_NOFOLLOW) != 0) {
      return Status::FromSystemResult(false);
    }
    return S_ISDIR(found.st_mode) ? Status(EISDIR) : check_(found);
  };
  if (Status wanted = look(); !wanted) return wanted;
  UploadTurn turn;
  const Status entered = turn.Enter(UploadTurn::Identify(found),
                                    {.user = VString(files_.session_.GetUser()->GetUserName())});
  if (!entered) return entered;
  if (!turn.BeginDeletion()) return Status(msg::FileInUse);
  const Status wanted = look();
  return wanted ? Status::FromSystemResult(Unlink(folder, name) == 0) : wanted;
}

// Many names share a record: one for each would take as long as the deletion. Whoever began it logs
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

Status VirtualFileSystem::TreeDeletion::RunOnFile(int folder, const char* name) {
  return DeleteFile(folder, name, files_.HasRights(GetPlace(), root_right::kDeleteFile));
}

Status VirtualFileSystem::TreeDeletion::DeleteFile(int folder, const char* name, bool isAllowed) {
  const Status status = !isAllowed ? Status(EACCES)
                        : check_   ? UnlinkVersion(folder, name)
                                   : Status::FromSystemResult(Unlink(folder, name) == 0);
  // Who wants a certain version gone may take it for his then.
  if (status.GetId() == ENOENT) return check_ ? status : Status();
  if (status.GetId() != EISDIR) Report(TriggerEvent::FileDelete, status);
  return status;
}

// Lists don't show what is being uploaded, so the client may take the folder for an empty one.
static bool IsAmong(const std::vector<UploadTurn::File>& hidden, int folder, const char* name) {
  struct stat found;
  return !hidden.empty() && fstatat(folder, name, &found, AT_SYMLINK_NOFOLLOW) == 0 &&
         std::ranges::find(hidden, UploadTurn::Identify(found)) != hidden.end();
}

Status VirtualFileSystem::TreeDeletion::DeleteMembers(OpenFolder& directory,
                                                      const UploadTurn::File& own) {
  const bool mayDeleteFiles = files_.HasRights(GetPlace(), root_right::kDeleteFile);
  const int folder = directory.GetDescriptor();
  UploadTurn::Files uploads;
  UploadTurn::FindUploads(uploads);
  const bool isUnseen = UploadTurn::HasUnseenFiles(*files_.session_.GetUser(), own);
  return ForEach(directory, [&](const char* name, mode_t type) {
    if (Status mayGoOn = files_.CheckWaitingCommands(); !mayGoOn) return mayGoOn;
    if (type != S_IFDIR) {
      // Not as one that is in use: some would ask again until it isn't, without another look.
      if (isUnseen || IsAmong(uploads.newOnes, folder, name)) return Status(ENOTEMPTY);
      const Status status = DeleteFile(folder, name, mayDeleteFiles);
      if (status.GetId() != EISDIR) return status;
    }
    return DeleteDirectory(folder, name);
  });
}

// A directory may be gone meanwhile, or have made room for a file or a link.
Status VirtualFileSystem::TreeDeletion::DeleteSuccessor(int folder, const char* name,
                                                        const Status& failure) {
  if (failure.GetId() == ENOENT) return {};
  if (failure.GetId() != ENOTDIR) return failure;
  return RunOnFile(folder, name);
}

Status VirtualFileSystem::TreeDeletion::DeleteDirectory(int folder, const char* name) {
  constexpr uint32_t kEmptying = root_right::kListDirectory | root_right::kDeleteDirectory;
  if (!files_.HasRights(GetPlace(), kEmptying)) return Status(EACCES);

  struct stat opened;
  OpenFolder directory = Open(folder, name, opened);
  if (!directory) return DeleteSuccessor(folder, name, Status::FromSystemResult(false));
  if (Status emptied = DeleteMembers(directory, UploadTurn::Identify(opened)); !emptied) {
    return emptied;
  }
  if (!IsInTree()) return {};

  const Status status = Status::FromSystemResult(unlinkat(folder, name, AT_REMOVEDIR) == 0);
  const bool isReplaced = status.GetId() == ENOENT || status.GetId() == ENOTDIR;
  if (isReplaced) return DeleteSuccessor(folder, name, status);
  Report(TriggerEvent::FolderDelete, status);
  return status;
}

Status VirtualFileSystem::DeleteVersion(const VString& path, const VersionCheck& check) {
  Status status;
  WorkOn(path, Place::NameItself, root_right::kDeleteFile,
         [&](const Status& found, const RealPath& at) {
           if (!found) return void(status = found);
           if (!IsLocal(at)) return void(status = Status(msg::CallNotImplemented));
           const HeldName name(at.GetTarget(), GetLinkRule(*this));
           if (!name) return void(status = Status::FromSystemResult(false));
           status = TreeDeletion(*this, at, check).RunOnFile(name.GetFolder(), name.GetName());
           if (status) RunAsSelf([&] { LogChange(msg::FileDeleted, at); });
         });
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

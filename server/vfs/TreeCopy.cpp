#include "server/vfs/TreeCopy.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/TreeDeletion.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

VirtualFileSystem::TreeCopy::TreeCopy(VirtualFileSystem& files, const RealPath& from,
                                      const RealPath& to, const CopyOptions& options)
    : TreeWalk(files, from),
      target_(to),
      options_(options),
      hasNameRules_(files.HasNameRules()),
      keepsTimes_(!files.session_.GetConfig()->UseServerTimestampforSFTPUploads) {}

// ---- Directories. ----

static bool IsEmpty(int directory) {
  alignas(dirent64) char entries[1024];
  const ssize_t size = getdents64(directory, entries, sizeof entries);
  for (ssize_t at = 0; at < size;) {
    const auto* entry = reinterpret_cast<const dirent64*>(entries + at);
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") return false;
    at += entry->d_reclen;
  }
  return size != -1;
}

// Where files have no owners, or others than their makers, the folder around it tells.
static bool IsOwn(int directory, int folder) {
  struct stat status, around;
  return fstat(directory, &status) == 0 &&
         (status.st_uid == geteuid() ||
          (fstat(folder, &around) == 0 && status.st_uid == around.st_uid));
}

// Another user may have put a directory with other files in its place, or one that he can look
// into.
static bool MakeDirectory(int folder, const char* name, VFile& made) {
  if (mkdirat(folder, name, 0777) != 0) return false;
  made.AttachDescriptor(OpenMember(folder, name, O_RDONLY | O_DIRECTORY));
  if (!made.IsOpen()) return false;
  if (IsOwn(made.GetDescriptor(), folder) && IsEmpty(made.GetDescriptor())) return true;
  VSetLastError(EEXIST);
  return false;
}

Status VirtualFileSystem::TreeCopy::CopyDirectory(VDirectoryIterator& source, int folder,
                                                  const char* name) {
  Status status = files_.CheckNewDirectory(GetPlaceIn(target_));
  VFile made;
  if (status) status = Status::FromSystemResult(MakeDirectory(folder, name, made));
  FireTrigger(TriggerEvent::FolderCreate, status, target_);
  if (!status || !options_.isDeep) return status;
  if (!copy_) made.GetStatus(&copy_.emplace());
  return CopyMembers(source, made.GetDescriptor());
}

// ---- What they hold. ----

Status VirtualFileSystem::TreeCopy::CopyMembers(VDirectoryIterator& source, int target) {
  const int folder = source.GetDescriptor();
  const bool mayCopyFiles =
      files_.HasRights(GetPlace(), root_right::kReadFile) &&
      files_.HasRights(GetPlaceIn(target_), root_right::kCreateFile | root_right::kWriteFile);
  return ForEach(source, [&](const char* name, mode_t type) {
    Status status;
    if (type == S_IFDIR) {
      status = CopySubdirectory(folder, name, target);
    } else if (type == S_IFREG) {
      status = mayCopyFiles ? CopyFile(folder, name, target) : Status(EACCES);
    } else {
      status = LeaveOut();
    }
    if (status || status.GetId() == ECANCELED) return status;
    RunAsSelf([&] { options_.failed(FromSystemPath(GetPosition()), status); });
    return Status();
  });
}

Status VirtualFileSystem::TreeCopy::LeaveOut() const {
  RunAsSelf([&] { options_.leftOut(FromSystemPath(GetPosition())); });
  return {};
}

Status VirtualFileSystem::TreeCopy::CopySubdirectory(int folder, const char* name, int target) {
  if (!files_.HasRights(GetPlace(), root_right::kListDirectory)) return Status(EACCES);
  VDirectoryIterator source;
  if (!Open(source, folder, name)) return ExplainUnopened();
  struct stat status;
  const bool isCopy = fstat(source.GetDescriptor(), &status) == 0 &&
                      status.st_dev == copy_->st_dev && status.st_ino == copy_->st_ino;
  return isCopy ? Status() : CopyDirectory(source, target, name);
}

Status VirtualFileSystem::TreeCopy::CopyFile(int folder, const char* name, int target) {
  if (hasNameRules_) {
    const Status allowed = files_.CheckNewName(GetPlaceIn(target_).path, msg::CopyFile);
    if (!allowed) return allowed;
  }
  VFile source, copy;
  source.AttachDescriptor(OpenRegularMember(folder, name, O_RDONLY));
  if (!source.IsOpen()) return ExplainUnopened();
  struct stat status;
  if (!source.GetStatus(&status)) return Status::FromSystemResult(false);
  const mode_t mode = status.st_mode & ACCESSPERMS;
  copy.AttachDescriptor(
      openat(target, name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, mode));
  const timespec times[] = {status.st_atim, status.st_mtim};
  return Status::FromSystemResult(copy.IsOpen() && CopyData(source, copy, files_.session_) &&
                                  fchmod(copy.GetDescriptor(), mode) == 0 &&
                                  (!keepsTimes_ || futimens(copy.GetDescriptor(), times) == 0) &&
                                  copy.Close());
}

// Of a member that somebody else has deleted meanwhile, or replaced by a link.
Status VirtualFileSystem::TreeCopy::ExplainUnopened() const {
  const int error = VGetLastError();
  if (error == ENOENT) return {};
  return error == ELOOP || error == ENOTDIR ? LeaveOut() : Status(static_cast<uint32_t>(error));
}

// ---- The whole. ----

Status VirtualFileSystem::CopyTree(const VString& from, const VString& to,
                                   const CopyOptions& options) {
  Status status;
  const auto copy = [&](const RealPath& source) {
    WorkOn(to, Place::NameItself, 0, [&](const Status& found, const RealPath& target) {
      status = found                     ? CopyFoundTree(source, target, options)
               : found.GetId() == ENOENT ? ExplainMissing(to)
                                         : found;
    });
  };
  WorkOn(from, Place::Existing, root_right::kListDirectory | root_right::kReadFile,
         [&](const Status& found, const RealPath& source) {
           found ? copy(source) : void(status = found);
         });
  return status;
}

Status VirtualFileSystem::CheckNewDirectory(const RealPath& at) const {
  if (!HasRights(at, root_right::kCreateDirectory)) return Status(EACCES);
  return CheckCharacters(at.path, msg::CreateDirectory);
}

Status VirtualFileSystem::CopyFoundTree(const RealPath& from, const RealPath& to,
                                        const CopyOptions& options) {
  if (!IsLocal(from) || !AreServedTogether(from, to)) return Status(msg::CallNotImplemented);
  VDirectoryIterator source;
  std::string native;
  const auto open = GetOpener(GetLinkRule(*this));
  if (!ToSystemPath(from.GetTarget(), native) ||
      source.Adopt(open(native.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0)) != 0) {
    return Status::FromSystemResult(false);
  }
  const HeldName name(to.GetTarget(), GetLinkRule(*this));
  if (!name) return Status::FromSystemResult(false);

  const std::string bareName = name.GetBareName();
  if (options.replaces) {
    // The old tree goes only where all of it may go, and all of the new one may come.
    constexpr uint32_t kReplacing =
        root_right::kDeleteFile | root_right::kDeleteDirectory | root_right::kCreateFile;
    if (IsRootItself(to) || !HasRights(to, kReplacing)) return Status(EACCES);
    if (Status allowed = CheckNewDirectory(to); !allowed) return allowed;
    TreeDeletion old(*this, to, source.GetDescriptor());
    if (Status deleted = old.Run(name.GetFolder(), bareName.c_str()); !deleted) return deleted;
  }
  return TreeCopy(*this, from, to, options).Run(source, name.GetFolder(), bareName.c_str());
}

#include "server/vfs/TreeCopy.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/FileCopy.h"
#include "server/vfs/FolderReplacement.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/NameRules.h"
#include "server/vfs/NeededRights.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

VirtualFileSystem::TreeCopy::TreeCopy(VirtualFileSystem& files, const RealPath& from,
                                      const RealPath& to, const CopyOptions& options)
    : TreeWalk(files, from, Status(msg::MovedWhileCopied)),
      target_(to),
      options_(options),
      user_(files.session_.GetUser()),
      umask_(user_->GetUmask().value_or(077)) {
  user_->SetUmask(0);
}

VirtualFileSystem::TreeCopy::~TreeCopy() {
  user_->SetUmask(umask_);
}

// ---- Directories. ----

// Restricts the mode for a copied folder. If the source keeps the group or others out, so does the
// copy, as the files in it rely on that. Who may write there depends on the new place.
static mode_t RestrictMode(mode_t mode, mode_t sourceMode) {
  for (const mode_t others : {S_IRWXG, S_IRWXO}) {
    if ((sourceMode & others) == 0) mode &= ~others;
  }
  return mode & (sourceMode | S_IRWXU | S_IWGRP | S_IWOTH);
}

Status VirtualFileSystem::TreeCopy::MakeDirectory(int folder, const char* name, mode_t sourceMode,
                                                  std::optional<OpenFolder>& made) {
  const RealPath place = GetPlaceIn(target_);
  const bool mayCreate = files_.HasRights(place, root_right::kCreateDirectory);
  Status status = mayCreate ? CheckCharacters(files_.session_, place.path, msg::CreateDirectory)
                            : Status(EACCES);
  if (status)
    status =
        Status::FromSystemResult(mkdirat(folder, name, RestrictMode(folderMode_, sourceMode)) == 0);
  FireTrigger(TriggerEvent::FolderCreate, status, place);
  if (!status) return status;

  struct stat opened;
  made.emplace(Open(folder, name, opened));
  return Status::FromSystemResult(static_cast<bool>(*made));
}

// ---- Members. ----

Status VirtualFileSystem::TreeCopy::CopyMembers(OpenFolder& source, int target) {
  constexpr uint32_t kWriting = root_right::kCreateFile | root_right::kWriteFile;
  const int folder = source.GetDescriptor();
  const bool mayCopyFiles = files_.HasRights(GetPlace(), root_right::kReadFile) &&
                            files_.HasRights(GetPlaceIn(target_), kWriting);
  const std::string targetPath = madePath_.empty() ? madePath_ : madePath_ + GetPosition();
  return ForEach(source, [&](const char* name, mode_t type) {
    if (!LiesAt(target, targetPath)) return Status(msg::MovedWhileCopied);
    if (type == S_IFDIR) return ReportFailure(CopySubdirectory(folder, name, target));
    if (type != S_IFREG) return LeaveOut();
    return ReportFailure(mayCopyFiles ? CopyFile(folder, name, target) : Status(EACCES));
  });
}

// Reports a member's failure and returns success, so that the others are still copied. Only the
// session's end and a moved folder end the copy.
Status VirtualFileSystem::TreeCopy::ReportFailure(const Status& status) {
  const uint32_t id = status.GetId();
  const bool isOver = id == ECANCELED || id == msg::MovedWhileCopied;
  if (status || isOver) return status;
  if (firstFailure_.Succeeded()) firstFailure_ = status;
  RunAsSelf([&] { options_.failed(FromSystemPath(GetPosition()), status); });
  return {};
}

Status VirtualFileSystem::TreeCopy::LeaveOut() {
  RunAsSelf([&] { options_.leftOut(FromSystemPath(GetPosition())); });
  return {};
}

// Why a member couldn't be opened. If another user has deleted it meanwhile, that is no failure.
static Status ExplainUnopened() {
  return VGetLastError() == ENOENT ? Status() : Status::FromSystemResult(false);
}

Status VirtualFileSystem::TreeCopy::CopySubdirectory(int folder, const char* name, int target) {
  if (!files_.HasRights(GetPlace(), root_right::kListDirectory)) return Status(EACCES);
  struct stat opened;
  OpenFolder source = Open(folder, name, opened);
  if (!source) return ExplainUnopened();
  if (IsSameFile(opened, madeTop_)) return {};
  std::optional<OpenFolder> made;
  const Status status = MakeDirectory(target, name, opened.st_mode, made);
  return status ? CopyMembers(source, made->GetDescriptor()) : status;
}

// On some file systems all files belong to one user, and times can't be set. There the copy keeps
// the time at which it was made.
static bool IsSetOrNotOurs(int result) {
  return result == 0 || VGetLastError() == EPERM;
}

Status VirtualFileSystem::TreeCopy::CopyFile(int folder, const char* name, int target) {
  const Status allowed = CheckFileName(files_.session_, GetPlaceIn(target_).path, msg::CopyFile);
  if (!allowed) return allowed;
  VFile source;
  struct stat opened;
  source.AttachDescriptor(OpenMember(folder, name, O_RDONLY, opened));
  if (!source.IsOpen()) return ExplainUnopened();
  const timespec times[] = {opened.st_atim, opened.st_mtim};
  const bool keepsOwnTimes = files_.session_.GetConfig()->UseServerTimestampforSFTPUploads;
  const auto setTimes = [&](int file) {
    return keepsOwnTimes || IsSetOrNotOurs(futimens(file, times));
  };
  return CopyOpenFile(source, opened, {target, name, opened.st_mode & ACCESSPERMS, setTimes},
                      files_.session_);
}

// ---- The whole copy. ----

Status VirtualFileSystem::TreeCopy::Make(int folder, const char* name, OpenFolder& source) {
  struct stat status;
  if (fstat(source.GetDescriptor(), &status) != 0) return Status::FromSystemResult(false);
  // If the folder has a default access list, that counts instead of the umask.
  const std::string path = "/proc/self/fd/" + std::to_string(folder);
  const bool hasList = getxattr(path.c_str(), "system.posix_acl_default", nullptr, 0) > 0;
  folderMode_ = hasList ? 0777 : 0777 & ~umask_;
  std::optional<OpenFolder> made;
  const Status top = MakeDirectory(folder, name, status.st_mode, made);
  if (!top || !options_.isDeep) return top;

  if (fstat(made->GetDescriptor(), &madeTop_) != 0) return Status::FromSystemResult(false);
  madePath_ = FindOpenPath(made->GetDescriptor());
  return CopyMembers(source, made->GetDescriptor());
}

// The old tree keeps its name until the new one is whole.
Status VirtualFileSystem::TreeCopy::Replace(const HeldName& old, OpenFolder& source) {
  const int folder = old.GetFolder();
  const std::string made = MakeFreeName("copying");
  Status status = Make(folder, made.c_str(), source);
  if (status) status = firstFailure_;
  if (status) {
    const HeldName whole(VCombinePath(VGetDirectoryPart(target_.GetTarget()), made),
                         GetLinkRule(files_));
    status = whole ? ReplaceFolder(whole, old, options_.mustBeEmpty, files_.session_)
                   : Status::FromSystemResult(false);
  }
  if (!status) RemoveDirectoryTreeAt(folder, made.c_str());
  return status;
}

Status VirtualFileSystem::TreeCopy::Run(VirtualFileSystem& files, const RealPath& from,
                                        const RealPath& to, const CopyOptions& options) {
  if (!files.IsLocal(from) || !files.AreServedTogether(from, to))
    return Status(msg::CallNotImplemented);
  // The user must be allowed to delete the old tree, and to create the new one.
  constexpr uint32_t kReplacing = root_right::kListDirectory | root_right::kDeleteFile |
                                  root_right::kDeleteDirectory | root_right::kCreateFile;
  if (options.replaces && (files.IsRootItself(to) || !files.HasRights(to, kReplacing))) {
    return Status(EACCES);
  }

  std::string native;
  if (!ToSystemPath(from.GetTarget(), native)) return Status::FromSystemResult(false);
  const auto open = GetOpenFunction(GetLinkRule(files));
  OpenFolder source(open(native.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0));
  if (!source) return Status::FromSystemResult(false);
  const HeldName name(to.GetTarget(), GetLinkRule(files));
  if (!name) return Status::FromSystemResult(false);

  files.session_.SettleUmask();
  TreeCopy copy(files, from, to, options);
  const Status status = options.replaces
                            ? copy.Replace(name, source)
                            : copy.Make(name.GetFolder(), name.GetBareName().c_str(), source);
  if (status) RunAsSelf([&] { files.LogChange(msg::Copied, from, &to); });
  return status;
}

Status VirtualFileSystem::CopyTree(const VString& from, const VString& to,
                                   const CopyOptions& options) {
  // The folder that the copy replaces is deleted, so it must not hold the source or lie in it.
  if (options.replaces &&
      (file_calls::LiesWithin(*this, from, to) || file_calls::LiesWithin(*this, to, from))) {
    return Status(EACCES);
  }

  Status status;
  const auto copy = [&](const Status& found, const RealPath& source) {
    status = found;
    if (!found) return;
    WorkOn(to, Expected::NameItself, 0, [&](const Status& reached, const RealPath& target) {
      status =
          reached ? TreeCopy::Run(*this, source, target, options) : GetErrorForNewName(reached, to);
    });
  };
  WorkOn(from, Expected::Existing, needed_rights::kReading.directory, copy);
  return status;
}

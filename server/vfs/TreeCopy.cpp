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
#include "server/vfs/FileCopy.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/NeededRights.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

VirtualFileSystem::TreeCopy::TreeCopy(VirtualFileSystem& files, const RealPath& from,
                                      const RealPath& to, const CopyOptions& options)
    : TreeWalk(files, from, msg::MovedWhileCopied),
      target_(to),
      options_(options),
      hasNameRules_(files.HasNameRules()),
      owner_(geteuid()),
      user_(files.session_.GetUser()),
      umask_(user_->GetUmask().value_or(077)),
      keepsTimes_(!files.session_.GetConfig()->UseServerTimestampforSFTPUploads) {
  user_->SetUmask(0);
}

VirtualFileSystem::TreeCopy::~TreeCopy() {
  user_->SetUmask(umask_);
}

// ---- Directories. ----

// The owner of a file that is created there. On some file systems it isn't the user who creates it.
static uid_t FindOwnerOfNew(int folder) {
  const std::string name = MakeFreeName("owner");
  VFile file;
  file.AttachDescriptor(
      openat(folder, name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  struct stat status;
  const bool isKnown = file.IsOpen() && file.GetStatus(&status);
  if (file.IsOpen()) Unlink(folder, name.c_str());
  return isKnown ? status.st_uid : static_cast<uid_t>(-1);
}

// Before the new folder is open, another user may have replaced it with one of their own, to read
// what is copied there, or with one that holds other files.
bool VirtualFileSystem::TreeCopy::IsOurs(OpenFolder& made, const struct stat& status) const {
  const bool isOwn =
      status.st_uid == owner_ || status.st_uid == FindOwnerOfNew(made.GetDescriptor());
  return isOwn && made.IsEmpty();
}

// Restricts the mode for a copied folder. If the source keeps the group or others out, so does the
// copy, as the files in it rely on that. Who may write there depends on the new place.
static mode_t CloseAs(mode_t source, mode_t mode) {
  for (const mode_t others : {S_IRWXG, S_IRWXO}) {
    if ((source & others) == 0) mode &= ~others;
  }
  return mode & (source | S_IRWXU | S_IWGRP | S_IWOTH);
}

Status VirtualFileSystem::TreeCopy::MakeDirectory(int folder, const char* name, mode_t source,
                                                  const RealPath& place,
                                                  std::optional<OpenFolder>& made) {
  const bool mayCreate = files_.HasRights(place, root_right::kCreateDirectory);
  Status status =
      mayCreate ? files_.CheckCharacters(place.path, msg::CreateDirectory) : Status(EACCES);
  if (status)
    status = Status::FromSystemResult(mkdirat(folder, name, CloseAs(source, folderMode_)) == 0);
  if (status && options_.replaces) {
    created_.push_back(place);
  } else {
    FireTrigger(TriggerEvent::FolderCreate, status, place);
  }
  if (!status) return status;

  struct stat opened;
  made.emplace(opener_.Open(folder, name, O_RDONLY | O_DIRECTORY, opened));
  if (!*made) return Status::FromSystemResult(false);
  return Status(IsOurs(*made, opened) ? 0 : EEXIST);
}

Status VirtualFileSystem::TreeCopy::Make(int folder, const char* name, mode_t source) {
  // If the folder passes on an access list, that counts instead of the umask.
  const std::string path = "/proc/self/fd/" + std::to_string(folder);
  const bool hasList = getxattr(path.c_str(), "system.posix_acl_default", nullptr, 0) > 0;
  folderMode_ = hasList ? 0777 : 0777 & ~umask_;
  const Status status = MakeDirectory(folder, name, source, target_, made_);
  return status ? Status::FromSystemResult(fstat(made_->GetDescriptor(), &copy_) == 0) : status;
}

void VirtualFileSystem::TreeCopy::ReportFolders() const {
  for (const RealPath& place : created_) FireTrigger(TriggerEvent::FolderCreate, {}, place);
}

void VirtualFileSystem::TreeCopy::Discard(int folder, const char* name) {
  RemoveDirectoryTreeAt(folder, name);
}

// ---- What they hold. ----

Status VirtualFileSystem::TreeCopy::Fill(OpenFolder& source) {
  SetPath(FindFolderPath(source.GetDescriptor()));
  madePath_ = FindFolderPath(made_->GetDescriptor());
  return CopyMembers(source, top_, made_->GetDescriptor(), target_);
}

Status VirtualFileSystem::TreeCopy::CopyMembers(OpenFolder& source, const RealPath& from,
                                                int target, const RealPath& to) {
  const int folder = source.GetDescriptor();
  const bool mayCopyFiles = files_.HasRights(from, root_right::kReadFile) &&
                            files_.HasRights(to, root_right::kCreateFile | root_right::kWriteFile);
  const std::string targetPath = madePath_.empty() ? madePath_ : madePath_ + GetPosition();
  return ForEach(source, [&](const char* name, mode_t type) {
    if (!LiesAt(target, targetPath)) return Status(msg::MovedWhileCopied);
    if (IsFreeName(name)) return Status();
    if (type == S_IFDIR) return GoOnAfter(CopySubdirectory(folder, name, target));
    if (type != S_IFREG) return LeaveOut();
    return GoOnAfter(mayCopyFiles ? CopyFile(folder, name, target) : Status(EACCES));
  });
}

// A member's failure doesn't end the copy of the others.
Status VirtualFileSystem::TreeCopy::GoOnAfter(const Status& status) {
  const uint32_t id = status.GetId();
  const bool isOver = id == ECANCELED || id == msg::MovedWhileCopied;
  if (status || isOver) return status;
  if (firstFailure_) firstFailure_ = status;
  RunAsSelf([&] { options_.failed(FromSystemPath(GetPosition()), status); });
  return {};
}

Status VirtualFileSystem::TreeCopy::LeaveOut() {
  RunAsSelf([&] { options_.leftOut(FromSystemPath(GetPosition())); });
  return {};
}

Status VirtualFileSystem::TreeCopy::CopySubdirectory(int folder, const char* name, int target) {
  const RealPath from = GetPlace(), to = GetPlaceIn(target_);
  if (!files_.HasRights(from, root_right::kListDirectory)) return Status(EACCES);
  struct stat opened;
  OpenFolder source = Open(folder, name, opened);
  if (!source) return ExplainUnopened();
  const bool isCopy =
      IsSameFile(opened, copy_) && AreSameFolder(source.GetDescriptor(), made_->GetDescriptor());
  if (isCopy) return {};
  std::optional<OpenFolder> made;
  const Status status = MakeDirectory(target, name, opened.st_mode, to, made);
  return status ? CopyMembers(source, from, made->GetDescriptor(), to) : status;
}

// On some file systems all files belong to one user, and times can't be set. There the copy keeps
// the time at which it was made.
static bool IsSetIfOurs(int result) {
  return result == 0 || VGetLastError() == EPERM;
}

Status VirtualFileSystem::TreeCopy::CopyFile(int folder, const char* name, int target) {
  if (hasNameRules_) {
    const Status allowed = files_.CheckNewName(GetPlaceIn(target_).path, msg::CopyFile);
    if (!allowed) return allowed;
  }
  VFile source;
  struct stat opened;
  source.AttachDescriptor(opener_.Open(folder, name, O_RDONLY, opened));
  if (!source.IsOpen()) return ExplainUnopened();
  if (!S_ISREG(opened.st_mode)) return LeaveOut();
  const timespec times[] = {opened.st_atim, opened.st_mtim};
  const auto setTimes = [&](int file) {
    return !keepsTimes_ || IsSetIfOurs(futimens(file, times));
  };
  return CopyOpenFile(source, opened, {target, name, opened.st_mode & ACCESSPERMS, setTimes},
                      files_.session_);
}

// For a member that couldn't be opened: another user may have deleted it meanwhile, or replaced it
// by a link.
Status VirtualFileSystem::TreeCopy::ExplainUnopened() {
  const int error = VGetLastError();
  if (error == ENOENT) return {};
  return error == ELOOP || error == ENOTDIR ? LeaveOut() : Status(static_cast<uint32_t>(error));
}

// ---- The whole. ----

Status VirtualFileSystem::TreeCopy::Run(VirtualFileSystem& files, const RealPath& from,
                                        const RealPath& to, const CopyOptions& options) {
  if (!files.IsLocal(from) || !files.AreServedTogether(from, to))
    return Status(msg::CallNotImplemented);
  std::string native;
  if (!ToSystemPath(from.GetTarget(), native)) return Status::FromSystemResult(false);
  const auto open = GetOpener(GetLinkRule(files));
  OpenFolder source(open(native.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0));
  struct stat opened;
  if (!source || fstat(source.GetDescriptor(), &opened) != 0) {
    return Status::FromSystemResult(false);
  }
  const HeldName name(to.GetTarget(), GetLinkRule(files));
  if (!name) return Status::FromSystemResult(false);

  if (options.replaces) {
    // The user must be allowed to delete the old tree, and to create the new one.
    constexpr uint32_t kReplacing = root_right::kListDirectory | root_right::kDeleteFile |
                                    root_right::kDeleteDirectory | root_right::kCreateFile;
    const bool isWithin = IsPathWithin(from.GetTarget(), to.GetTarget());
    if (isWithin || files.IsRootItself(to) || !files.HasRights(to, kReplacing))
      return Status(EACCES);
  }

  files.session_.SettleUmask();
  TreeCopy copy(files, from, to, options);
  // The old tree keeps its name until the new one is whole.
  const std::string made = options.replaces ? MakeFreeName("copying") : name.GetBareName();
  Status status = copy.Make(name.GetFolder(), made.c_str(), opened.st_mode);
  if (status && options.isDeep) status = copy.Fill(source);
  if (options.replaces) {
    if (status) status = copy.firstFailure_;
    if (status) {
      const VString whole = VCombinePath(VGetDirectoryPart(to.GetTarget()), made);
      status = files.ReplaceFolder(whole, to, options.mustBeEmpty);
    }
    if (status) {
      copy.ReportFolders();
    } else {
      copy.Discard(name.GetFolder(), made.c_str());
    }
  }
  if (status) RunAsSelf([&] { files.LogChange(msg::Copied, from, &to); });
  return status;
}

Status VirtualFileSystem::CopyTree(const VString& from, const VString& to,
                                   const CopyOptions& options) {
  Status status;
  WorkOn(from, Place::Existing, needed_rights::kReading.directory,
         [&](const Status& found, const RealPath& source) {
           status = found;
           if (!found) return;
           WorkOn(to, Place::NewName, 0, [&](const Status& reached, const RealPath& target) {
             status = reached                     ? TreeCopy::Run(*this, source, target, options)
                      : reached.GetId() == ENOENT ? ExplainMissing(to)
                                                  : reached;
           });
         });
  return status;
}

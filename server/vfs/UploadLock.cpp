#include "server/vfs/UploadLock.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <limits>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Retry.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/VfsMessages.h"

// ---- The lock. ----

// Only the last byte that a file can have is locked. So this lock and those of vsftpd, which cover
// all bytes, keep each other out, while databases can go on locking their parts of the file.
static struct flock MakeLock(short type) {
  constexpr off_t kLastByte = std::numeric_limits<off_t>::max() - 1;
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = kLastByte, .l_len = 1, .l_pid = 0};
}

static bool Lock(const VFile& file, short type) {
  const struct flock lock = MakeLock(type);
  return fcntl(file.GetDescriptor(), F_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

bool LockForUpload(const VFile& file) {
  return Lock(file, F_WRLCK);
}

UploadState FindUpload(const VFile& file) {
  constexpr int64_t kLongestSilence = 20;  // seconds
  struct flock lock = MakeLock(F_RDLCK);
  struct stat status;
  const bool isLocked = fcntl(file.GetDescriptor(), F_GETLK, &lock) == 0 && lock.l_type == F_WRLCK;
  if (!isLocked || !file.GetStatus(&status)) return UploadState::None;
  const bool isSilent = VTime::Now().GetTime() - status.st_ctim.tv_sec > kLongestSilence;
  return isSilent ? UploadState::Dead : UploadState::Alive;
}

Status BeginDownload(const VFile& file) {
  const bool isFree = Lock(file, F_RDLCK) || FindUpload(file) != UploadState::Alive;
  return Status(isFree ? 0 : msg::FileBeingUploaded);
}

// ---- The new file. ----

// The access list is copied, not only the mode: with a list, the group's bits in the mode are the
// most that any entry allows.
static void CopyAccess(const VFile& from, int to, mode_t mode) {
  constexpr char kList[] = "system.posix_acl_access";
  char list[4096];
  const ssize_t size = fgetxattr(from.GetDescriptor(), kList, list, sizeof list);
  if (size > 0 && fsetxattr(to, kList, list, size, 0) == 0) return;
  (void)fremovexattr(to, kList);  // the new file may have got a list from its folder
  (void)fchmod(to, mode & ACCESSPERMS);
}

// Only the daemon can give a file to another user.
static void CopyOwner(const VFile& file, const struct stat& replaced) {
  struct stat made;
  const bool isSame =
      file.GetStatus(&made) && made.st_uid == replaced.st_uid && made.st_gid == replaced.st_gid;
  if (isSame) return;
  RunAsSelf([&] { (void)!fchown(file.GetDescriptor(), replaced.st_uid, replaced.st_gid); });
}

static Status GiveName(const HeldName& name, const std::string& made) {
  const int folder = name.GetFolder();
  const Status status =
      Status::FromSystemResult(renameat(folder, made.c_str(), folder, name.GetName()) == 0);
  if (!status) Unlink(folder, made.c_str());
  return status;
}

// Makes the new file without a name if the file system has such files.
static Status MakeNewFile(const VFile& old, VFile& made, ReplacedFile& replaced) {
  const HeldName& name = replaced.name.emplace(FindCurrentPath(old), Links::Refuse);
  struct stat folder;
  if (!name || fstat(name.GetFolder(), &folder) != 0 || !old.GetStatus(&replaced.status) ||
      !MayRemove(folder, replaced.status)) {
    return Status::FromSystemResult(false);
  }
  const int flags = O_RDWR | O_CLOEXEC | (fcntl(old.GetDescriptor(), F_GETFL) & O_APPEND);
  const auto open = [&](const std::string& path, int how) {
    made.AttachDescriptor(Retry(
        [&] { return openat(name.GetFolder(), path.c_str(), flags | how, S_IRUSR | S_IWUSR); }));
    return made.IsOpen();
  };
  if (!open(".", O_TMPFILE) && errno == EOPNOTSUPP) {
    open(replaced.newName = MakeFreeName("upload"), O_CREAT | O_EXCL);
  }
  if (!made.IsOpen()) return Status::FromSystemResult(false);
  CopyAccess(old, made.GetDescriptor(), replaced.status.st_mode);
  return {};
}

static Status PutInPlace(const VFile& file, const ReplacedFile& replaced) {
  std::string newName = replaced.newName;
  if (newName.empty()) {
    newName = MakeFreeName("upload");
    const std::string nameless = "/proc/self/fd/" + std::to_string(file.GetDescriptor());
    if (linkat(AT_FDCWD, nameless.c_str(), replaced.name->GetFolder(), newName.c_str(),
               AT_SYMLINK_FOLLOW) != 0) {
      return Status::FromSystemResult(false);
    }
  }
  CopyOwner(file, replaced.status);
  return GiveName(*replaced.name, newName);
}

Status CloseCopy(const VFile& file) {
  return Status::FromSystemResult(close(dup(file.GetDescriptor())) == 0);
}

Status FinishReplacing(const VFile& file, const ReplacedFile& replaced) {
  const Status stored = CloseCopy(file);
  if (stored) return PutInPlace(file, replaced);
  GiveUpReplacing(replaced);
  return stored;
}

void GiveUpReplacing(const ReplacedFile& replaced) {
  if (!replaced.newName.empty()) Unlink(replaced.name->GetFolder(), replaced.newName.c_str());
}

// Replaces the open old file with a new one. After a failure, `file` is still the old one.
static Status OpenNewFile(VFile& file, bool replacesAtEnd, ReplacedFile& replaced) {
  VFile made;
  Status status = MakeNewFile(file, made, replaced);
  if (status) LockForUpload(made);
  if (status && !replacesAtEnd) {
    // FinishReplacing closes a copy of the descriptor, which would drop this upload's lock.
    status = PutInPlace(made, replaced);
    replaced.name.reset();
  }
  if (!status) return status;
  file.Close();
  file.AttachDescriptor(made.Detach());
  return {};
}

Status BeginReplacing(VFile& file, Resuming resuming, ReplacedFile& replaced) {
  const bool canResume = resuming == Resuming::Possible;
  if (canResume && LockForUpload(file)) return {};
  const bool replacesAtEnd = !canResume || FindUpload(file) == UploadState::Alive;
  const Status opened = OpenNewFile(file, replacesAtEnd, replaced);
  if (opened.GetId() != EACCES && opened.GetId() != EPERM) return opened;
  if (FindUpload(file) == UploadState::Alive) return Status(msg::FileInUse);
  replaced.name.reset();
  LockForUpload(file);
  return {};
}

#include "server/vfs/LocalAccess.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <charconv>
#include <utility>

#include "Library/VUtils/system/FolderPlace.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/SystemPath.h"

namespace {

bool IsInProc(int descriptor, const struct stat& status) {
  // Files in /proc lie on no block device and take no blocks. This spares most others the fstatfs,
  // which is a round trip on a network file system.
  if (major(status.st_dev) != 0 || status.st_blocks != 0) return false;
  struct statfs volume;
  return fstatfs(descriptor, &volume) == 0 && volume.f_type == PROC_SUPER_MAGIC;
}

// For a file in /proc: whether a number in its path is this process or one of its threads.
bool DescribesThisProcess(int descriptor) {
  const std::string path = FindOpenPath(descriptor);
  if (path.empty()) return true;
  const char* const end = path.data() + path.size();
  for (const char* at = path.data(); at != end; ++at) {
    if (*at != '/') continue;
    pid_t id;
    const auto [next, error] = std::from_chars(at + 1, end, id);
    const bool isNumber = error == std::errc() && (next == end || *next == '/');
    if (isNumber && tgkill(getpid(), id, 0) == 0) return true;
  }
  return false;
}

// Why clients may not have the open file, as an errno; 0 if they may.
int FindRefusal(int descriptor, int flags, struct stat& status) {
  if (fstat(descriptor, &status) != 0) return errno;
  if (S_ISFIFO(status.st_mode) && !(flags & O_PATH)) return ENXIO;
  return IsInProc(descriptor, status) && DescribesThisProcess(descriptor) ? EACCES : 0;
}

// Returns the descriptor if clients may have the file. Else closes it and returns -1.
int Admit(int descriptor, int flags, struct stat& status) {
  const int refusal = descriptor != -1 ? FindRefusal(descriptor, flags, status) : 0;
  if (refusal == 0) return descriptor;
  close(descriptor);
  errno = refusal;
  return -1;
}

// Does without openat2(2) what RESOLVE_NO_SYMLINKS does: opens each name in the directory before
// it, and fails at a link.
int OpenNameByName(std::string_view path, int flags, mode_t mode) {
  int folder = open(path.starts_with('/') ? "/" : ".", O_PATH | O_CLOEXEC);
  while (folder != -1) {
    while (path.starts_with('/')) path.remove_prefix(1);
    const bool isLast = path.find('/') == std::string_view::npos;
    const std::string name(path.empty() ? "." : path.substr(0, path.find('/')));
    int opened = isLast ? openat(folder, name.c_str(), flags | O_NOFOLLOW, mode)
                        : openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    int error = errno;
    close(folder);
    // With O_PATH the system may have opened a link itself. Only callers that give O_NOFOLLOW want
    // that.
    struct stat status;
    const bool mayBeLink = isLast && (flags & O_NOFOLLOW);
    if (opened != -1 && !mayBeLink && (fstat(opened, &status) != 0 || S_ISLNK(status.st_mode))) {
      close(std::exchange(opened, -1));
      error = ELOOP;
    }
    errno = error;
    if (isLast) return opened;
    path.remove_prefix(name.size());
    folder = opened;
  }
  return -1;
}

// With either rule, openat2(2) follows no link in /proc that stands for a descriptor.
int Open(const char* path, int flags, mode_t mode, Links links) {
  open_how how = {};
  how.flags = static_cast<unsigned>(flags);
  how.mode = flags & O_CREAT ? mode : 0;
  how.resolve = links == Links::Follow ? RESOLVE_NO_MAGICLINKS : RESOLVE_NO_SYMLINKS;
  const long descriptor = syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how);
  // Old kernels lack the call, and some containers forbid it. There open(2) follows those links.
  if (descriptor != -1 || (errno != ENOSYS && errno != EPERM)) return static_cast<int>(descriptor);
  return links == Links::Follow ? open(path, flags, mode) : OpenNameByName(path, flags, mode);
}

constexpr int kWithoutWaiting = O_NONBLOCK | O_NOCTTY;

template <Links kLinks>
int OpenChecked(const char* path, int flags, mode_t mode) {
  const int descriptor = Open(path, flags & O_PATH ? flags : flags | kWithoutWaiting, mode, kLinks);
  // A file that this call has created is a regular one, and doesn't lie in /proc.
  const bool isNew = (flags & O_CREAT) && (flags & O_EXCL);
  struct stat status;
  return isNew ? descriptor : Admit(descriptor, flags, status);
}

// The offset of the path's last name, which may end in "/".
size_t FindLastName(std::string_view path) {
  return path.size() < 2 ? path.size() : path.rfind('/', path.size() - 2) + 1;
}

}  // namespace

VFile::OpenFunction GetOpenFunction(Links links) {
  return links == Links::Follow ? OpenChecked<Links::Follow> : OpenChecked<Links::Refuse>;
}

int OpenMember(int folder, const char* name, int flags, struct stat& status) {
  const int all = flags | O_NOFOLLOW | O_CLOEXEC | kWithoutWaiting;
  return Admit(Retry([&] { return openat(folder, name, all); }), all, status);
}

HeldFile::HeldFile(const VString& path, Links links, int flags) {
  std::string native;
  if (!ToSystemPath(path, native)) return;
  const int all = flags | O_PATH | O_CLOEXEC;
  descriptor_ = Admit(Retry([&] { return Open(native.c_str(), all, 0, links); }), all, status_);
}

HeldFile::HeldFile(const HeldFile& folder, const std::string& name, int flags) {
  const int all = flags | O_PATH | O_NOFOLLOW | O_CLOEXEC;
  const int opened = Retry([&] { return openat(folder.descriptor_, name.c_str(), all); });
  descriptor_ = Admit(opened, all, status_);
}

HeldFile::HeldFile(const HeldFile& other)
    : descriptor_(fcntl(other.descriptor_, F_DUPFD_CLOEXEC, 0)), status_(other.status_) {}

HeldFile::~HeldFile() {
  const int error = VGetLastError();
  if (descriptor_ != -1) close(descriptor_);
  VSetLastError(error);
}

std::string HeldFile::GetProcPath() const {
  return "/proc/self/fd/" + std::to_string(descriptor_);
}

HeldName::HeldName(const VString& path, Links links)
    : folder_(VString(std::string_view(path).substr(0, FindLastName(path))), links, O_DIRECTORY) {
  if (!folder_) return;
  const VString name(std::string_view(path).substr(FindLastName(path)));
  if (!ToSystemPath(name.IsEmpty() ? VString(".") : name, name_)) name_.clear();
}

VString HeldName::GetPath() const {
  const std::string folder = FindOpenPath(GetFolder());
  return folder.empty() ? VString()
                        : VCombinePath(FromSystemPath(folder), FromSystemPath(GetBareName()));
}

VString FindCurrentPath(const VFile& file) {
  const std::string path = FindOpenPath(file.GetDescriptor());
  if (!path.starts_with('/')) return {};
  // The system adds « (deleted)» to a deleted file's path. But a client may have sent such a name.
  struct stat opened, found;
  const bool isDeleted =
      path.ends_with(" (deleted)") &&
      (!file.GetStatus(&opened) || lstat(path.c_str(), &found) != 0 || !IsSameFile(opened, found));
  return isDeleted ? VString() : FromSystemPath(path);
}

bool IsRegularFile(const VFile& file) {
  struct stat status;
  if (!file.GetStatus(&status)) return false;
  if (S_ISREG(status.st_mode)) return true;
  VSetLastError(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
  return false;
}

#include "server/users/Jail.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/FileOwner.h"

static constexpr int kFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;

// Keeps this folder instead of the previous one. -1 stands for a failure: returns false, and errno
// stays.
bool Jail::Hold(int descriptor) {
  const int error = errno;
  folder_.Close();
  folder_.AttachDescriptor(descriptor);
  errno = error;
  return descriptor != -1;
}

bool Jail::Open(const std::string& home) {
  std::string rest = home;
  if (!rest.starts_with('/')) {
    errno = ENOENT;
    return Hold(-1);
  }
  if (!Hold(open("/", kFolder))) return false;
  for (int links = 0; !rest.empty();) {
    const std::string name = rest.substr(0, rest.find('/'));
    rest.erase(0, name.size() + 1);
    if (name.empty()) continue;
    VFile next;
    next.AttachDescriptor(
        openat(folder_.GetDescriptor(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    char target[PATH_MAX];
    if (!next.IsOpen() || !next.GetStatus(&status)) return Hold(-1);
    if (!S_ISLNK(status.st_mode)) {
      if (!Hold(openat(next.GetDescriptor(), ".", kFolder))) return false;  // ENOTDIR for a file
      continue;
    }
    const ssize_t length = readlinkat(next.GetDescriptor(), "", target, sizeof target);
    const bool belongsToRoot =
        FindOwner(status) == 0 && IsWrittenByRootAlone(folder_.GetDescriptor());
    if (!belongsToRoot || length <= 0 || ++links > kMostLinks) {
      errno = ELOOP;
      return Hold(-1);
    }
    rest = std::string(target, static_cast<size_t>(length)) + "/" + rest;
    if (rest[0] == '/' && !Hold(open("/", kFolder))) return false;
  }
  struct stat top, found;
  if (stat("/", &top) != 0 || !folder_.GetStatus(&found)) return Hold(-1);
  if (top.st_dev != found.st_dev || top.st_ino != found.st_ino) return true;
  errno = EPERM;  // the home is «/», which would confine nobody
  return Hold(-1);
}

// Takes all files of the machine from the process except the current folder, which is «/home»
// until Enter makes it «/».
// chroot alone isn't enough: a process gets out if its working directory is moved out of the jail,
// or if it is sent the descriptor of a folder outside.
static bool LeaveMachine() {
  constexpr char kPlace[] = "/tmp", kHome[] = "/tmp/home";
  return mount("none", kPlace, "tmpfs", 0, "mode=755,size=4k") == 0 && mkdir(kHome, 0755) == 0 &&
         mount(".", kHome, nullptr, MS_BIND | MS_REC, nullptr) == 0 && chdir(kPlace) == 0 &&
         syscall(SYS_pivot_root, ".", ".") == 0 && umount2(".", MNT_DETACH) == 0 &&
         mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr) == 0 &&
         chdir("/home") == 0;
}

bool Jail::Enter() const {
  if (fchdir(folder_.GetDescriptor()) != 0) return false;
  // Where a container allows no mounts, chroot alone must do.
  const bool mayMount =
      unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) == 0;
  if (mayMount && !LeaveMachine()) return false;
  // The user can replace the loader and the libraries, so no set-user-id program may run with them.
  return chroot(".") == 0 && chdir("/") == 0 && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0;
}

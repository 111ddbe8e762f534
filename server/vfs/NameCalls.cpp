/*
 * Carries out calls on names relative to open folders, leaving the reason for a failure in errno.
 * Renaming without replacing falls back step by step: the kernel's own check, then a hard link,
 * then a look at the new name and a plain rename. Because cleanup makes system calls too, the
 * errno that counts is saved before it and put back afterwards.
 */
#include "server/vfs/NameCalls.h"

#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"

int Unlink(int folder, const char* name) {
  return Retry([&] { return unlinkat(folder, name, 0); });
}

int Link(const HeldName& from, const HeldName& to) {
  return Retry(
      [&] { return linkat(from.GetFolder(), from.GetName(), to.GetFolder(), to.GetName(), 0); });
}

int Rename(const HeldName& from, const HeldName& to) {
  return renameat(from.GetFolder(), from.GetName(), to.GetFolder(), to.GetName());
}

// If the name ended in "/", the system would follow a link all the same.
int StatName(const HeldName& name, struct stat& status) {
  return Retry([&] {
    return fstatat(name.GetFolder(), name.GetBareName().c_str(), &status, AT_SYMLINK_NOFOLLOW);
  });
}

// For file systems without RENAME_NOREPLACE: link(2) fails where the new name exists.
static int RenameByLink(const HeldName& from, const HeldName& to) {
  if (Link(from, to) != 0) return -1;
  if (Unlink(from.GetFolder(), from.GetName()) == 0) return 0;
  // The file would otherwise keep both names, so the new link is taken back. The caller learns why
  // the first removal failed, not how the second went.
  const int error = errno;
  Unlink(to.GetFolder(), to.GetName());
  errno = error;
  return -1;
}

// Whether the two names differ only in case, on a file system that takes them for the same.
static bool DifferOnlyInCase(const HeldName& from, const struct stat& file, const HeldName& to) {
  const std::string one = from.GetBareName(), other = to.GetBareName();
  struct stat found;
  // A second hard link is the same file under a name of its own, and rename(2) between two links
  // of one file does nothing. For a directory the link count proves nothing, as it may include
  // subfolders.
  return one != other && strcasecmp(one.c_str(), other.c_str()) == 0 && StatName(to, found) == 0 &&
         (S_ISDIR(file.st_mode) || file.st_nlink == 1) && IsSameFile(file, found);
}

int RenameWithoutReplacing(const HeldName& from, const HeldName& to, bool mayLink) {
  if (renameat2(from.GetFolder(), from.GetName(), to.GetFolder(), to.GetName(), RENAME_NOREPLACE) ==
      0)
    return 0;
  const int error = errno;
  struct stat status;
  if (StatName(from, status) != 0) return -1;
  // Where case doesn't count, renaming Readme to README finds the file itself in the way. A plain
  // rename then changes just the case.
  if (DifferOnlyInCase(from, status, to)) return Rename(from, to);
  errno = error;
  const bool isFlagUnsupported = error == EINVAL || error == ENOSYS;
  // Other errors, such as EEXIST, are the final answer. Only a flag that isn't supported leads to
  // the fallbacks.
  if (!isFlagUnsupported) return -1;
  if (mayLink && S_ISREG(status.st_mode)) {
    if (RenameByLink(from, to) == 0) return 0;
    // Some file systems have no hard links (those of rclone say EIO), and others refuse them for
    // some files.
    const bool isLinkRefused =
        errno == EOPNOTSUPP || errno == EPERM || errno == EMLINK || errno == ENOSYS || errno == EIO;
    if (!isLinkRefused) return -1;
  }
  if (StatName(to, status) == 0) {
    errno = EEXIST;
    return -1;
  }
  // ENOENT is the one failure that shows the name to be free.
  return errno == ENOENT ? Rename(from, to) : -1;
}

bool MayRemove(const struct stat& folder, const struct stat& file) {
  if (!(folder.st_mode & S_ISVTX)) return true;
  const uid_t user = geteuid();
  if (user == 0 || user == folder.st_uid || user == file.st_uid) return true;
  errno = EPERM;
  return false;
}

int RenameSettingAside(const HeldName& from, const HeldName& to, const std::string& aside) {
  const int folder = to.GetFolder();
  const std::string name = to.GetBareName();
  const bool isSetAside = renameat(folder, name.c_str(), folder, aside.c_str()) == 0;
  // ENOENT means that nothing had the new name, so there is nothing to put back later.
  if (!isSetAside && errno != ENOENT) return -1;
  if (Rename(from, to) == 0) return 0;
  const int error = errno;
  if (isSetAside) renameat(folder, aside.c_str(), folder, name.c_str());
  errno = error;
  return -1;
}

std::string MakeFreeName(const char* reason) {
  static int count = 0;
  return std::string(".") + reason + "-" + std::to_string(time(nullptr)) + "-" +
         std::to_string(getpid()) + "-" + std::to_string(++count);
}

#include "Library/VUtils/system/FolderChain.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VFileStatus.h"

FolderChain::~FolderChain() {
  const int error = errno;
  for (size_t i = 0; i < above_; ++i) close(folders_[i].descriptor);
  errno = error;
}

// By the folder's own link: names may change at any moment.
bool FolderChain::LookUpwards(int folder, Identity& above) {
  struct statx status;
  if (statx(folder, "..", AT_STATX_DONT_SYNC, STATX_INO, &status) != 0) return false;
  above = {makedev(status.stx_dev_major, status.stx_dev_minor), status.stx_ino};
  return true;
}

// Of an open folder it never changes.
const FolderChain::Identity& FolderChain::Identify(Folder& folder) {
  if (!folder.identity) {
    struct stat status = {};
    fstat(folder.descriptor, &status);
    folder.identity = {status.st_dev, status.st_ino};
  }
  return *folder.identity;
}

// As far as the permissions let us look. The top lies in itself.
void FolderChain::EnterAbove(int folder) {
  constexpr size_t kMost = 256;
  std::vector<int> above;
  struct stat status = {}, next;
  fstat(folder, &status);
  while (above.size() < kMost) {
    const int found = openat(folder, "..", O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (found == -1) break;
    const bool isTop = fstat(found, &next) != 0 || IsSameFile(next, status);
    if (isTop) {
      close(found);
      break;
    }
    above.push_back(folder = found);
    status = next;
  }
  above_ = above.size();
  for (auto each = above.rbegin(); each != above.rend(); ++each)
    folders_.push_back({*each, {}, {}});
}

void FolderChain::Enter(int folder) {
  if (folders_.empty()) EnterAbove(folder);
  folders_.push_back({folder, {}, {}});
}

// Deep trees would be slow if all folders were asked for each file, so that is only done when
// something was renamed, and once in a while for those whose renames nobody counts.
bool FolderChain::IsLookDue() {
  const VFileTime now = VGetMonotonicTime();
  const uint32_t renames = countRenames_ ? countRenames_() : 0;
  if (now < nextWholeLook_ && renames == renames_) return false;
  nextWholeLook_ = now + kFileTimeMillisecond;
  renames_ = renames;
  return true;
}

bool FolderChain::IsWhole() {
  return IsWholeFrom(IsLookDue() ? 1 : folders_.size() - 1);
}

bool FolderChain::IsWholeAt(const std::string& path) {
  if (!IsLookDue()) return IsWholeFrom(folders_.size() - 1);
  struct stat found;
  // It may be too long to be asked for.
  const bool isThere = stat(path.c_str(), &found) == 0
                           ? Identity{found.st_dev, found.st_ino} == Identify(folders_.back())
                           : errno != ENOENT && errno != ENOTDIR;
  if (!isThere) nextWholeLook_ = 0;
  return isThere && IsWholeFrom(1);
}

bool FolderChain::IsWholeLately() {
  return !IsLookDue() || IsWholeFrom(1);
}

bool FolderChain::IsWholeFrom(size_t first) {
  for (size_t i = std::max<size_t>(first, 1); i < folders_.size(); ++i) {
    Folder& folder = folders_[i];
    Identity above;
    const bool canLookUp = LookUpwards(folder.descriptor, above);
    if (!folder.canLookUp) folder.canLookUp = canLookUp;
    const bool isInPlace = canLookUp && above == Identify(folders_[i - 1]);
    if (isInPlace || !*folder.canLookUp) continue;
    nextWholeLook_ = 0;  // the folders above must find out by themselves which of them are left
    return false;
  }
  return true;
}

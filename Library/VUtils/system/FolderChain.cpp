#include "Library/VUtils/system/FolderChain.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <string>

#include "Library/VUtils/system/MonotonicClock.h"

// By the folders' own links upwards: names may change at any moment.
static bool LookUpwards(int folder, const char* way, struct statx& above) {
  return statx(folder, way, AT_STATX_DONT_SYNC, STATX_INO, &above) == 0;
}

void FolderChain::Enter(int folder) {
  struct stat status = {};
  fstat(folder, &status);
  struct statx above;
  folders_.push_back({folder, {status.st_dev, status.st_ino}, LookUpwards(folder, "..", above)});
  if (folders_.size() == 1) above_ = LookAbove(folders_[0]);
}

std::vector<FolderChain::Identity> FolderChain::LookAbove(const Folder& folder) {
  std::vector<Identity> found;
  Identity last = folder.identity;
  struct statx above;
  for (std::string way = ".."; LookUpwards(folder.descriptor, way.c_str(), above); way += "/..") {
    const Identity next = {makedev(above.stx_dev_major, above.stx_dev_minor), above.stx_ino};
    if (next == last) break;  // the top
    found.push_back(last = next);
  }
  return found;
}

// Deep trees would be slow if all folders were asked for each file, so that is only done when
// something was renamed, and once in a while for those whose renames nobody counts.
bool FolderChain::IsWhole() {
  const VFileTime now = VGetMonotonicTime();
  const uint32_t renames = countRenames_ ? countRenames_() : 0;
  const bool asksAll = now >= nextWholeLook_ || renames != renames_;
  if (asksAll) nextWholeLook_ = now + kFileTimeMillisecond;
  renames_ = renames;
  bool isWhole = !asksAll || folders_.empty() || LookAbove(folders_[0]) == above_;
  for (size_t i = folders_.size(); isWhole && i > 1; --i) {
    if (!asksAll && i < folders_.size()) break;
    const Folder& folder = folders_[i - 1];
    struct statx above;
    isWhole = !folder.canLookUp || (LookUpwards(folder.descriptor, "..", above) &&
                                    Identity{makedev(above.stx_dev_major, above.stx_dev_minor),
                                             above.stx_ino} == folders_[i - 2].identity);
  }
  // The folders above must find out by themselves which of them are left.
  if (!isWhole) nextWholeLook_ = 0;
  return isWhole;
}

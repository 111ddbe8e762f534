#include "Library/VUtils/system/FolderChain.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include "Library/VUtils/system/MonotonicClock.h"

void FolderChain::Enter(int folder) {
  struct stat status = {};
  fstat(folder, &status);
  folders_.push_back({folder, status.st_dev, status.st_ino});
}

// By the folders' own links upwards: names may change at any moment. Deep trees would be slow if
// all of them were asked for each file, so that is only done when something was renamed, and once
// in a while for those whose renames nobody counts.
bool FolderChain::IsWhole() {
  const VFileTime now = VGetMonotonicTime();
  const uint32_t renames = countRenames_ ? countRenames_() : 0;
  const bool asksAll = now >= nextWholeLook_ || renames != renames_;
  if (asksAll) nextWholeLook_ = now + kFileTimeMillisecond;
  renames_ = renames;
  for (size_t i = folders_.size(); i > 1; --i) {
    if (!asksAll && i < folders_.size()) break;
    struct statx above;
    const Folder& expected = folders_[i - 2];
    if (statx(folders_[i - 1].descriptor, "..", AT_STATX_DONT_SYNC, STATX_INO, &above) == 0 &&
        (above.stx_ino != expected.inode ||
         makedev(above.stx_dev_major, above.stx_dev_minor) != expected.device)) {
      nextWholeLook_ = 0;  // the folders above must find out by themselves which of them are left
      return false;
    }
  }
  return true;
}

#include "server/vfs/TreeWalk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "server/vfs/RenameTurn.h"
#include "server/vfs/SystemPath.h"

OpenFolder VirtualFileSystem::TreeWalk::Open(int folder, const char* name, struct stat& status) {
  return OpenFolder(opener_.Open(folder, name, O_RDONLY | O_DIRECTORY, status));
}

void VirtualFileSystem::TreeWalk::Enter(int folder) {
  struct stat status = {};
  fstat(folder, &status);
  folders_.push_back({folder, status.st_dev, status.st_ino});
}

// By the folders' own links upwards: names may change at any moment. Deep trees would be slow if
// all of them were asked for each file, so that is only done when a session has renamed something,
// and once in a while for all other programs.
bool VirtualFileSystem::TreeWalk::IsInTree() {
  const VFileTime now = VGetMonotonicTime();
  const uint32_t renames = RenameTurn::Count();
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

Status VirtualFileSystem::TreeWalk::ForEach(OpenFolder& folder, const Work& work) {
  constexpr unsigned kBetweenLooks = 128;  // asking for the client is a system call
  if (folders_.size() > kDeepest) return Status(ELOOP);
  Enter(folder.GetDescriptor());
  const size_t length = position_.size();
  while (const dirent64* const entry = folder.Next()) {
    if (members_++ % kBetweenLooks == 0 && files_.session_.IsEnding()) return Status(ECANCELED);
    if (!IsInTree()) {
      VSetLastError(0);
      break;
    }
    position_.append("/").append(entry->d_name);
    if (Status status = work(entry->d_name, folder.GetType(*entry)); !status) return status;
    position_.resize(length);
  }
  folders_.pop_back();
  return Status(static_cast<uint32_t>(VGetLastError()));
}

VirtualFileSystem::RealPath VirtualFileSystem::TreeWalk::GetPlaceIn(const RealPath& top) const {
  if (position_.empty()) return top;
  const VString below = FromSystemPath(position_);
  const auto extend = [&below](const VString& path) { return path == "/" ? below : path + below; };
  return {.path = extend(top.path),
          .root = top.root,
          .target = top.target.IsEmpty() ? VString() : extend(top.target)};
}

void VirtualFileSystem::TreeWalk::FireTrigger(TriggerEvent event, const Status& status,
                                              const RealPath& place) const {
  if (files_.session_.GetConfig()->GetTriggers(event).empty()) return;
  RunAsSelf([&] { files_.FireNamespaceTrigger(event, status, place); });
}

/*
 * Walks an open directory tree for operations whose `work` calls ForEach again for subdirectories.
 * All levels share depth_, position_ and path_: the outermost call sets path_, and each level adds
 * a member's name to position_ and cuts it off after success.
 */
#include "server/vfs/TreeWalk.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "server/vfs/DirectoryReader.h"
#include "server/vfs/SystemPath.h"

OpenFolder VirtualFileSystem::TreeWalk::Open(int folder, const char* name, struct stat& status) {
  return OpenFolder(OpenMember(folder, name, O_RDONLY | O_DIRECTORY, status));
}

Status VirtualFileSystem::TreeWalk::ForEach(OpenFolder& folder, const Work& work) {
  constexpr unsigned kBetweenLooks = 128;  // IsEnding asks the client's socket, a system call
  if (depth_ == kDeepestTree) return Status(ELOOP);
  if (depth_++ == 0) path_ = FindOpenPath(folder.GetDescriptor());
  const size_t length = position_.size();
  const std::string path = GetPath();
  while (const dirent* const entry = folder.Next()) {
    // members_ counts over the whole walk, so the session is looked at for members 0, 128, 256 and
    // so on.
    if (members_++ % kBetweenLooks == 0 && files_.session_.IsEnding()) return Status(ECANCELED);
    if (!LiesAt(folder.GetDescriptor(), path)) {
      // whenMoved_ may be a success, after which the parent's loop goes on and needs the right
      // depth.
      --depth_;
      return whenMoved_;
    }
    position_.append("/").append(entry->d_name);
    // Leaves position_ at the failed member, so that the caller can name it.
    if (Status status = work(entry->d_name, folder.GetType(*entry)); !status) return status;
    position_.resize(length);
  }
  --depth_;
  return Status(static_cast<uint32_t>(VGetLastError()));  // 0 at the folder's end
}

VirtualFileSystem::RealPath VirtualFileSystem::TreeWalk::GetPlaceIn(const RealPath& top) const {
  if (position_.empty()) return top;
  const VString below = FromSystemPath(position_);
  // Below "/", "/a" stays "/a" instead of becoming "//a"; below "/pub" it becomes "/pub/a".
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

#include "server/vfs/TreeWalk.h"

#include <fcntl.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/SystemPath.h"

bool VirtualFileSystem::TreeWalk::Open(VDirectoryIterator& directory, int folder,
                                       const char* name) {
  return directory.Adopt(OpenMember(folder, name, O_RDONLY | O_DIRECTORY)) == 0;
}

Status VirtualFileSystem::TreeWalk::ForEach(VDirectoryIterator& folder, const Work& work) {
  constexpr unsigned kBetweenLooks = 128;  // asking for the client is a system call
  if (depth_ == kDeepest) return Status(ELOOP);
  ++depth_;
  const size_t length = position_.size();
  for (VString name; folder.Next(name);) {
    if (name == "." || name == "..") continue;
    if (members_++ % kBetweenLooks == 0 && files_.session_.IsEnding()) return Status(ECANCELED);
    position_.append("/").append(name);
    if (Status status = work(name.c_str(), folder.GetLinkType()); !status) return status;
    position_.resize(length);
  }
  --depth_;
  return Status::FromSystemResult(VGetLastError() == static_cast<int>(msg::NoMoreFiles));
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
                                              const RealPath& top) const {
  if (files_.session_.GetConfig()->GetTriggers(event).empty()) return;
  RunAsSelf([&] { files_.FireNamespaceTrigger(event, status, GetPlaceIn(top)); });
}

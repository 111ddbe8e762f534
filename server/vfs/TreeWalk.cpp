#include "server/vfs/TreeWalk.h"

#include <fcntl.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "server/vfs/SystemPath.h"

OpenFolder VirtualFileSystem::TreeWalk::Open(int folder, const char* name, struct stat& status) {
  return OpenFolder(opener_.Open(folder, name, O_RDONLY | O_DIRECTORY, status));
}

void VirtualFileSystem::TreeWalk::BeginAt(int folder, const char* name) {
  start_ = folder;
  startName_ = *name ? std::string("/") + name : "";
}

bool VirtualFileSystem::TreeWalk::IsAt(std::string_view path) const {
  if (path == "/") path = "";
  const std::string_view folder(position_.data(), position_.rfind('/'));
  return path.size() == startPath_.size() + folder.size() && path.starts_with(startPath_) &&
         path.ends_with(folder);
}

bool VirtualFileSystem::TreeWalk::IsInTree(int folder) {
  if (position_.empty()) return true;
  for (;;) {
    const std::string path = ReadDescriptorPath(folder);
    if (path.empty() || IsAt(path)) return true;
    // The folders above the tree may have other names by now, and may get them between two looks.
    std::string start = ReadDescriptorPath(start_);
    if (start.ends_with('/')) start.pop_back();
    start += startName_;
    if (start == startPath_) return false;
    startPath_ = std::move(start);
  }
}

Status VirtualFileSystem::TreeWalk::ForEach(OpenFolder& folder, const Work& work) {
  constexpr unsigned kBetweenLooks = 128;  // asking for the client is a system call
  if (depth_ == kDeepest) return Status(ELOOP);
  ++depth_;
  const size_t length = position_.size();
  while (const dirent64* const entry = folder.Next()) {
    if (members_++ % kBetweenLooks == 0 && files_.session_.IsEnding()) return Status(ECANCELED);
    position_.append("/").append(entry->d_name);
    if (!IsInTree(folder.GetDescriptor())) {
      position_.resize(length);
      --depth_;
      return {};
    }
    if (Status status = work(entry->d_name, folder.GetType(*entry)); !status) return status;
    position_.resize(length);
  }
  --depth_;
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
                                              const RealPath& top) const {
  if (files_.session_.GetConfig()->GetTriggers(event).empty()) return;
  RunAsSelf([&] { files_.FireNamespaceTrigger(event, status, GetPlaceIn(top)); });
}

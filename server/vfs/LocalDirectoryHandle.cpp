#include "server/vfs/LocalDirectoryHandle.h"

#include <fcntl.h>

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Retry.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

LocalDirectoryHandle::LocalDirectoryHandle(VirtualFileSystem& owner,
                                           IVirtualRootBackEnd& localFiles, const VString& path)
    : IDirectoryHandle(owner),
      localFiles_(VUnknownPointer<IVirtualRootBackEnd>::Retain(&localFiles)) {
  SetRealPath(path);
}

void LocalDirectoryHandle::Open(StatusCompletion done) {
  RememberOpener();
  std::string native;
  const auto open = [&] {
    return GetOpenFunction(GetLinkRule(*owner_))(native.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC,
                                                 0);
  };
  const int descriptor = ToSystemPath(GetRealPath(), native) ? Retry(open) : -1;
  const Status status(static_cast<uint32_t>(iterator_.Adopt(descriptor)));
  RunAsSelf([&] { done(status); });
}

void LocalDirectoryHandle::GetNextEntries(
    size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) {
  Status status;
  std::vector<DirectoryEntry> entries;
  RunAsOpener([&] { status = ReadEntries(count ? count : kUsualCount, entries); });
  RunAsSelf([&] { done(status, std::move(entries)); });
}

Status LocalDirectoryHandle::ReadEntries(size_t count, std::vector<DirectoryEntry>& entries) {
  VString name;
  while (entries.size() < count) {
    // At the end, the last error is msg::NoMoreFiles.
    if (!iterator_.Next(name)) return Status::FromSystemResult(false);
    const bool leadsOut = name == ".." && IsAtTop();
    const struct stat status = leadsOut ? iterator_.GetOwnStat() : iterator_.GetLinkStat(name);
    if (status.st_mode == 0 && errno == ENOENT) continue;  // deleted meanwhile
    // A user who may list a directory but not enter it learns the names alone.
    SSH2::SftpAttrib attributes(owner_->GetAttributeVersion());
    if (status.st_mode != 0) attributes.FromStat(status);
    entries.push_back({FromSystemPath(name), std::move(attributes)});
  }
  return {};
}

// At the top of a root, ".." gets the root's own attributes. Those of the folder above could tell
// how many customers have a folder there, or when the last one came.
bool LocalDirectoryHandle::IsAtTop() const {
  VString above = VGetDirectoryPart(GetRealPath());
  return !owner_->RealToClientPath(above);
}

void LocalDirectoryHandle::Stat(uint32_t attributes, AttribCompletion done) {
  RunAsOpener([&] {
    localFiles_->Stat(GetRealPath(), attributes, [&](const Status& status, auto found) {
      RunAsSelf([&] { done(status, std::move(found)); });
    });
  });
}

void LocalDirectoryHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes,
                                           StatusCompletion done) {
  RunAsOpener([&] {
    localFiles_->SetStat(GetRealPath(), attributes,
                         [&](const Status& status) { RunAsSelf([&] { done(status); }); });
  });
}

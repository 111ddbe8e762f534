#include "server/vfs/LocalDirectoryHandle.h"

#include <fcntl.h>

#include <algorithm>
#include <ctime>
#include <tuple>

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
  TakeUser();
  hasBegun_ = false;
  patience_ = std::chrono::milliseconds(100);
  std::string native;
  const auto open = [&] {
    return GetOpener(GetLinkRule(*owner_))(native.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0);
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
  Status status;
  while (status && entries.size() < count) {
    std::vector<VString> names;
    VString name;
    while (status && entries.size() + names.size() < count) {
      status = Status::FromSystemResult(iterator_.Next(name));
      if (status) names.push_back(name);
    }
    constexpr int kMostLooks = 3;  // at what changes all the time
    for (int looks = 1; !names.empty(); ++looks) {
      names = AddEntries(names, entries, /*isLastLook=*/looks == kMostLooks);
    }
  }
  return status;
}

static bool HasChangedSince(const struct stat& file, const timespec& moment) {
  return S_ISREG(file.st_mode) && std::tie(file.st_ctim.tv_sec, file.st_ctim.tv_nsec) >=
                                      std::tie(moment.tv_sec, moment.tv_nsec);
}

// Answers those that want another look: others may have deleted them meanwhile, and begun to upload
// them anew.
std::vector<VString> LocalDirectoryHandle::AddEntries(const std::vector<VString>& names,
                                                      std::vector<DirectoryEntry>& entries,
                                                      bool isLastLook) {
  // In this order: what somebody uploads is known then, or his file is whole when it is looked at.
  std::vector<VString> changed;
  UploadTurn::Files uploads;
  timespec asked;
  clock_gettime(CLOCK_REALTIME_COARSE, &asked);  // that of the files' times
  if (hiddenNewFiles_) {
    UploadTurn::AwaitAnnounced(GetRealPath(), patience_);
    UploadTurn::FindUploads(uploads);
  }
  for (const VString& name : names) {
    if (!std::exchange(hasBegun_, true)) NoteListing(/*isWhole=*/true);
    const bool leadsOut = name == ".." && IsAtTop();
    const struct stat status = leadsOut ? iterator_.GetOwnStat() : iterator_.GetLinkStat(name);
    if (status.st_mode == 0 && errno == ENOENT) continue;  // deleted meanwhile
    const auto isAmong = [&status](const std::vector<UploadTurn::File>& files) {
      return std::ranges::find(files, UploadTurn::Identify(status)) != files.end();
    };
    const bool isEmpty = status.st_size == 0;
    if ((hiddenNewFiles_ == NewFiles::All || isEmpty) && isAmong(uploads.newOnes)) {
      NoteListing(/*isWhole=*/false);
      continue;
    }
    if (hiddenNewFiles_ && !isLastLook && HasChangedSince(status, asked)) {
      changed.push_back(name);
      continue;
    }
    // Who may list a directory but not enter it learns the names alone.
    SSH2::SftpAttrib attributes(owner_->GetAttributeVersion());
    if (status.st_mode != 0) attributes.FromStat(status);
    if (isEmpty && isAmong(uploads.others)) attributes.DropSize();
    entries.push_back({FromSystemPath(name), std::move(attributes)});
  }
  return changed;
}

void LocalDirectoryHandle::NoteListing(bool isWhole) const {
  const struct stat folder = iterator_.GetOwnStat();
  UploadTurn::NoteListing(*owner_->GetSession().GetUser(), UploadTurn::Identify(folder), isWhole);
}

// What holds a root is no business of its users: the number of customers, say, or the time when the
// last one came.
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
  if (!MayChangeAttributes()) return done(Status(EACCES));
  RunAsOpener([&] {
    localFiles_->SetStat(GetRealPath(), attributes,
                         [&](const Status& status) { RunAsSelf([&] { done(status); }); });
  });
}

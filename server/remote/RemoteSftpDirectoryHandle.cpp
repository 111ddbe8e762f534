/*
 * Lists a directory on another server: the callers' requests wait in pending_, the server's names
 * in entries_, and Proceed matches the two. GetNextEntries, OnNames and Close all end in Proceed,
 * which has at most one ReadDir under way. Open must have completed before, since without
 * directory_ requests fail. Attributes go by path through the back end instead.
 */
#include "server/remote/RemoteSftpDirectoryHandle.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/SftpAttribVersions.h"

using namespace SSH2;

RemoteSftpDirectoryHandle::RemoteSftpDirectoryHandle(VirtualFileSystem& owner,
                                                     IVirtualRootBackEnd& backEnd,
                                                     SftpChannel& channel, const VString& path)
    : IDirectoryHandle(owner),
      backEnd_(VUnknownPointer<IVirtualRootBackEnd>::Retain(&backEnd)),
      channel_(SftpChannelPointer::Retain(&channel)),
      path_(path) {}

void RemoteSftpDirectoryHandle::Open(StatusCompletion done) {
  VString path = path_;
  if (!ToServerPath(*channel_, path)) return done(Status::FromSystemResult(false));
  channel_->OpenDir(path, [self = Self::Retain(this), done = Later(std::move(done))](
                              const SftpReport& report, SftpHandlePointer directory) {
    self->directory_ = std::move(directory);
    done(ToStatus(report));
  });
}

// Proceed finds directory_ null and completes what still waits with EBADF. OnNames drops an answer
// that comes after this.
Status RemoteSftpDirectoryHandle::Close(uint32_t) {
  directory_.Release();
  entries_.clear();
  Proceed();
  return {};
}

// ---- Listing. ----

void RemoteSftpDirectoryHandle::GetNextEntries(size_t count, EntriesCompletion done) {
  pending_.push_back({count ? count : kUsualCount, Later(std::move(done))});
  Proceed();
}

// Hands out the entries that have come, and asks the server for more.
void RemoteSftpDirectoryHandle::Proceed() {
  constexpr size_t kMostKept = 500;
  if (!directory_) end_ = Status(EBADF);
  // A request waits only while no entry is there and the end isn't known. If 100 are asked for and
  // the last 30 are left, it gets these together with NoMoreFiles; if 130 are left, it gets 100
  // and success.
  while (!pending_.empty() && (!entries_.empty() || !end_)) {
    const PendingEntriesRequest request = std::move(pending_.front());
    pending_.pop_front();
    const auto last = entries_.begin() + std::min(request.count, entries_.size());
    std::vector batch(std::move_iterator(entries_.begin()), std::move_iterator(last));
    entries_.erase(entries_.begin(), last);
    request.done(entries_.empty() ? end_ : Status(), std::move(batch));
  }
  // The exchange comes last, so that isReading_ becomes true only if a ReadDir is really sent.
  // Otherwise no answer would reset it, and the listing would stop.
  if (!end_ || entries_.size() >= kMostKept || std::exchange(isReading_, true)) return;
  channel_->ReadDir(*directory_, [self = Self::Retain(this)](const SftpReport& report, auto names) {
    self->OnNames(report, std::move(names));
  });
}

// Clients and this daemon's own walks through trees join these names to paths, which must stay
// within the directory. They leave out "..", which every listing has.
static bool IsName(std::string_view name) {
  return !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos &&
         (name == ".." || !ClimbsByBackslash(name));
}

// If all names of an answer are left out, no request completes with an empty batch: Proceed just
// asks again.
void RemoteSftpDirectoryHandle::OnNames(const SftpReport& report, std::vector<SftpName> names) {
  isReading_ = false;
  if (!directory_) return;
  for (SftpName& found : names) {
    if (!IsName(found.name)) continue;
    const VString name = FromServerPath(*channel_, found.name);
    entries_.push_back(
        {name, ConvertFromServer(std::move(found.attributes), owner_->GetAttributeVersion())});
  }
  end_ = report == msg::EndOfFile ? Status(msg::NoMoreFiles) : ToStatus(report);
  // Without this, Proceed would read a long listing to its end for a session that is ending.
  if (end_.Succeeded() && owner_->GetSession().IsEnding()) end_ = Status(ECANCELED);
  Proceed();
}

// ---- Attributes. ----

void RemoteSftpDirectoryHandle::Stat(uint32_t attributes, AttribCompletion done) {
  backEnd_->Stat(path_, attributes, std::move(done));
}

void RemoteSftpDirectoryHandle::ApplyAttributes(const SftpAttrib& attributes,
                                                StatusCompletion done) {
  backEnd_->SetStat(path_, attributes, std::move(done));
}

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

Status RemoteSftpDirectoryHandle::Close(uint32_t) {
  directory_.Release();
  entries_.clear();
  kept_ = 0;
  Proceed();
  return {};
}

// ---- Listing. ----

void RemoteSftpDirectoryHandle::GetNextEntries(size_t count, EntriesCompletion done) {
  pending_.push_back({count ? count : kUsualCount, Later(std::move(done))});
  Proceed();
}

// The size of an entry, roughly. The server decides how long its texts are.
static size_t GetSize(const DirectoryEntry& entry) {
  constexpr size_t kFixedPart = 32;
  const SftpAttrib& attributes = entry.attributes;
  size_t size = kFixedPart + entry.name.length() + attributes.owner.length() +
                attributes.group.length() + attributes.mimeType.length() +
                attributes.untranslatedName.length();
  for (const SftpAce& rule : attributes.acl) size += kFixedPart + rule.who.length();
  return size;
}

static size_t GetMemory(const DirectoryEntry& entry) {
  return sizeof entry + GetSize(entry);
}

// Hands out the entries that have come, and asks the server for more.
void RemoteSftpDirectoryHandle::Proceed() {
  constexpr size_t kMostKept = 128 << 10;
  if (!directory_) end_ = Status(EBADF);
  while (!pending_.empty() && (!entries_.empty() || !end_)) {
    const PendingEntriesRequest request = std::move(pending_.front());
    pending_.pop_front();
    const auto last = entries_.begin() + std::min(request.count, entries_.size());
    std::for_each(entries_.begin(), last, [this](const auto& entry) { kept_ -= GetMemory(entry); });
    std::vector batch(std::move_iterator(entries_.begin()), std::move_iterator(last));
    entries_.erase(entries_.begin(), last);
    request.done(entries_.empty() ? end_ : Status(), std::move(batch));
  }
  if (!end_ || kept_ >= kMostKept || std::exchange(isReading_, true)) return;
  channel_->ReadDir(*directory_, [self = Self::Retain(this)](const SftpReport& report, auto names) {
    self->OnNames(report, std::move(names));
  });
}

// Clients and the server's own walks through trees join these names to paths, which must stay
// within the directory.
static bool IsName(std::string_view name) {
  return !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos &&
         (name == ".." || !ClimbsByBackslash(name));
}

// No file system has longer names. SFTP clients end their connection at a reply that is much longer
// than a batch of such names with their accounts.
static bool HasRealLength(const SftpName& found) {
  constexpr size_t kLongest = 1024;
  const SftpAttrib& attributes = found.attributes;
  return found.name.length() + attributes.owner.length() + attributes.group.length() <= kLongest;
}

void RemoteSftpDirectoryHandle::OnNames(const SftpReport& report, std::vector<SftpName> names) {
  // A server could send entries without end, and some callers keep them all.
  constexpr size_t kLongestListing = 256 << 20, kSizeOfBarrenBatch = 1 << 20;
  isReading_ = false;
  if (!directory_) return;
  const size_t before = entries_.size();
  for (SftpName& found : names) {
    if (!IsName(found.name) || !HasRealLength(found)) continue;
    const VString name = FromServerPath(*channel_, found.name);
    entries_.push_back(
        {name, ConvertFromServer(std::move(found.attributes), owner_->GetAttributeVersion())});
    kept_ += GetMemory(entries_.back());
    listed_ += GetSize(entries_.back());
  }
  if (entries_.size() == before) listed_ += kSizeOfBarrenBatch;
  end_ = report == msg::EndOfFile ? Status(msg::NoMoreFiles) : ToStatus(report);
  if (end_.Succeeded() && listed_ > kLongestListing) end_ = Status(EIO);
  if (end_.Succeeded() && owner_->GetSession().IsEnding()) end_ = Status(ECANCELED);
  Proceed();
}

// ---- Attributes. ----

void RemoteSftpDirectoryHandle::Stat(uint32_t attributes, AttribCompletion done) {
  backEnd_->Stat(path_, attributes, std::move(done));
}

void RemoteSftpDirectoryHandle::ApplyAttributes(const SftpAttrib& attributes,
                                                StatusCompletion done) {
  if (!MayChangeAttributes()) return done(Status(EACCES));
  backEnd_->SetStat(path_, attributes, std::move(done));
}

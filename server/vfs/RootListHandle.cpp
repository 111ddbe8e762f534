#include "server/vfs/RootListHandle.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Paths.h"
#include "server/vfs/Ticker.h"
#include "server/vfs/VirtualFileSystem.h"

namespace {

// SFTP's bits for a directory that can't be changed.
constexpr uint32_t kReadOnly = 0x1, kImmutable = 0x200;

// A part of the list, with the attributes of each root. Attributes that don't come within seconds
// are left out: a server that is away must not keep users from their other folders.
struct Batch : std::enable_shared_from_this<Batch> {
  std::vector<DirectoryEntry> entries;
  size_t pending = 0;
  bool isLast = false;
  std::function<void(const Status&, std::vector<DirectoryEntry>)> done;  // empty after its call
  VUnknownPointer<Ticker> timeout;

  void Wait() {
    constexpr int kSeconds = 2;
    timeout = MakeObject<Ticker>([self = shared_from_this()] { self->Finish(); });
    if (timeout->Start()) timeout->SetInterval(kSeconds);
  }
  void OnEntryKnown() {
    if (--pending == 0) Finish();
  }
  void Finish() {
    const auto self = shared_from_this();
    if (const auto ticker = std::move(timeout)) ticker->Stop();
    const auto finish = std::exchange(done, {});
    if (finish) finish(isLast ? Status(msg::NoMoreFiles) : Status(), std::move(entries));
  }
};

}  // namespace

RootListHandle::RootListHandle(VirtualFileSystem& owner) : IDirectoryHandle(owner) {
  SetRealPath("/");
}

void RootListHandle::Open(StatusCompletion done) {
  held_.emplace("/", Links::Refuse);
  done(Status::FromSystemResult(static_cast<bool>(*held_)));
}

void RootListHandle::GetNextEntries(
    size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) {
  const auto& roots = owner_->GetRoots();
  if (count == 0) count = kUsualCount;
  const size_t first = next_;
  next_ = std::min(first + count, roots.size());

  const auto batch = std::make_shared<Batch>();
  batch->done = std::move(done);
  batch->isLast = next_ < first + count;
  batch->pending = next_ - first + 1;  // one for this call, as all answers may come during it
  for (size_t i = first; i < next_; ++i) {
    VString name;
    VSplitPath(roots[i].virtualPath, name);
    batch->entries.push_back({name, MakeDirectoryAttributes()});
  }

  constexpr uint32_t kAttributes =
      SSH2::sftp_attr::kSize | SSH2::sftp_attr::kAccessTime | SSH2::sftp_attr::kModifyTime;
  for (size_t i = first; i < next_; ++i) {
    if (roots[i].backEnd->IsKnownToBeAway()) {
      --batch->pending;
      continue;
    }
    owner_->Stat(owner_->GetRootPath(i), kAttributes,
                 [batch, at = i - first](const Status& status, auto attributes) {
                   if (status && batch->done)
                     batch->entries[at].attributes = std::move(*attributes);
                   batch->OnEntryKnown();
                 });
  }
  if (batch->pending > 1) batch->Wait();
  batch->OnEntryKnown();
}

SSH2::SftpAttrib RootListHandle::MakeDirectoryAttributes() const {
  SSH2::SftpAttrib attributes(owner_->GetAttributeVersion());
  // Clients that check the mode themselves, such as mounts, show nothing of a folder without one.
  attributes.SetPermissions(S_IFDIR | 0555);
  return attributes;
}

void RootListHandle::Stat(uint32_t, AttribCompletion done) {
  SSH2::SftpAttrib attributes = MakeDirectoryAttributes();
  attributes.flags |= SSH2::sftp_attr::kBits;
  attributes.bits = attributes.validBits = kReadOnly | kImmutable;
  done({}, std::move(attributes));
}

void RootListHandle::ApplyAttributes(const SSH2::SftpAttrib&, StatusCompletion done) {
  done(Status(EACCES));
}

Status RootListHandle::Close(uint32_t) {
  return {};
}

#include "server/vfs/LocalFileHandle.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"
#include "ssh/algorithms/AlgorithmMessages.h"

// ---- Opening. ----

// The open itself never empties a file: BeginWithExistingFile does so, once it has the lock.
static FileDisposition GetDisposition(uint32_t flags) {
  if (!IsCreating(flags)) return FileDisposition::OpenExisting;
  const bool mustBeNew = (flags & open_flag::kDispositionMask) == open_flag::kCreateNew;
  return mustBeNew ? FileDisposition::CreateNew : FileDisposition::OpenAlways;
}

static uint32_t GetDataAccess(const OpenRequest& request) {
  uint32_t access = request.access & (kReadData | kWriteData | kAppendData);
  // Some clients ask to truncate a file that they open for reading.
  if (!IsWriting(access) && IsEmptying(request.flags)) access |= kWriteData;
  return access;
}

Status LocalFileHandle::Open(const VString& path, const OpenRequest& request, Links links) {
  RememberOpener();
  SetRealPath(path);
  const uint32_t access = GetDataAccess(request);
  transfer_.isUpload = IsCreating(request.flags) || IsEmptying(request.flags);
  transfer_.canRead = access & kReadData;

  file_.SetOpenFunction(GetOpenFunction(links));

  const SSH2::SftpAttrib& attributes = request.attributes;
  const bool hasMode = UsesClientMode(attributes, owner_->GetSession());
  if (hasMode) {
    file_.SetSecurityAttributes(VSecurityAttributes(attributes.permissions & 0777));
  }

  std::string native;
  if (!ToSystemPath(path, native)) return Status::FromSystemResult(false);
  // In SFTP version 6, a new file gets exactly the permissions that the client sends, whatever the
  // user's umask.
  const bool isExact = hasMode && attributes.version >= 6;
  const mode_t mask = isExact ? umask(0) : 0;
  Status status = OpenFile(native.c_str(), access, request);
  if (isExact) umask(mask);
  if (status && !isNew_) status = BeginWithExistingFile(request);
  if (!status) file_.Close();
  return status;
}

Status LocalFileHandle::OpenFile(const char* path, uint32_t access, const OpenRequest& request) {
  VSetLastError(0);
  const bool isOpen = file_.Open(path, access, GetDisposition(request.flags));
  const bool exists = VGetLastError() == EEXIST;  // set even if the existing file was opened
  isNew_ = isOpen && !exists && IsCreating(request.flags);
  if (isNew_ && (request.flags & open_flag::kBlockWrite)) LockForUpload(file_);
  isDeletedWhenBroken_ = isNew_ && request.isAllOrNothing;
  if (isOpen || !exists || !request.isAllOrNothing) return Status::FromSystemResult(isOpen);
  // The client's connection may have died during its upload of this file, and now it tries again.
  const bool isAbandoned = file_.Open(path, access, FileDisposition::OpenExisting) &&
                           FindUpload(file_) == UploadState::Dead;
  return Status(isAbandoned ? 0 : EEXIST);
}

Status LocalFileHandle::BeginWithExistingFile(const OpenRequest& request) {
  if (request.isDownload) return BeginDownload(file_);
  const uint32_t disposition = request.flags & open_flag::kDispositionMask;
  // With kCreateNew, OpenFile accepts an existing file only if its upload was abandoned.
  const bool isAbandoned = disposition == open_flag::kCreateNew;
  const bool takesLock = (request.flags & open_flag::kBlockWrite) && IsRegularFile(file_);
  if (!isAbandoned && !IsEmptying(request.flags)) {
    mayBeReplacing_ = takesLock && disposition == open_flag::kOpenOrCreate &&
                      !IsOnlyAppending(GetDataAccess(request));
    return {};
  }
  if (takesLock) {
    const auto resuming = request.isAllOrNothing ? Resuming::Impossible : Resuming::Possible;
    const Status begun = BeginReplacing(file_, resuming, replaced_);
    if (!begun) return begun;
    if (replaced_.name) return {};  // the new file is empty
  }
  if (request.keepsContent) {
    writtenEnd_ = 0;
  } else if (IsRegularFile(file_)) {
    return Status::FromSystemResult(file_.Truncate());
  }
  return {};
}

// ---- Data. ----

void LocalFileHandle::RunWithOpenersUid(const std::function<void()>& work) const {
  if (user_) {
    RunWithUidOf(*user_, work);
  } else {
    work();
  }
}

Status LocalFileHandle::ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                               size_t& count) {
  count = 0;
  Status status(EBADF);
  const auto read = [&] {
    const bool isRead = file_.ReadAt(buffer.data(), buffer.size(), offset, &count);
    status = Status::FromSystemResult(isRead && count > 0);
  };
  // What a file in /proc or on a network file system contains depends on who reads it.
  if (transfer_.canRead) RunWithOpenersUid(std::ref(read));
  if (counting == Counting::None) return status;
  transfer_.bytesSent += count;
  if (status.GetId() == msg::EndOfFile) transfer_.reachedEnd = true;
  transfer_.lastError = status.GetId();
  return status;
}

void LocalFileHandle::Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                           Completion<size_t> done) {
  size_t count;
  const Status status = ReadAt(buffer, offset, counting, count);
  done(status, status ? std::optional(count) : std::nullopt);
}

// scp replaces a file, but opens it without emptying it. lftp opens it the same way to resume an
// upload. Only the offset of the first write shows what the client does.
Status LocalFileHandle::BeginWriting(uint64_t offset) {
  if (std::exchange(mayBeReplacing_, false) && offset == 0) {
    RunAsOpener([&] { begun_ = BeginReplacing(file_, Resuming::Possible, replaced_); });
  }
  return begun_;
}

void LocalFileHandle::WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset,
                                StatusCompletion done) {
  Status status = BeginWriting(offset);
  const auto write = [&] {
    // A disk that is nearly full takes a part of the data, and the next write fails.
    while (!data.empty() && status) {
      size_t count;
      status = Status::FromSystemResult(file_.WriteAt(data.data(), data.size(), offset, &count));
      transfer_.bytesReceived += count;
      transfer_.gap.OnWritten(offset, offset + count);
      offset += count;
      data = data.subspan(count);
    }
  };
  RunWithOpenersUid(std::ref(write));
  if (!status) transfer_.gap.OnLost(offset, offset + data.size());
  if (writtenEnd_) writtenEnd_ = std::max(*writtenEnd_, offset);
  transfer_.lastError = status.GetId();
  if (status.GetId() != EBADF) transfer_.isUpload = true;  // EBADF: it isn't open for writing
  done(status);
}

void LocalFileHandle::Sync(StatusCompletion done) {
  const Status status = Status::FromSystemResult(fsync(file_.GetDescriptor()) == 0);
  transfer_.KeepLossError(status.GetId());
  done(status);
}

Status LocalFileHandle::CutOffRest() {
  const auto end = std::exchange(writtenEnd_, {});
  // After an upload of 0 bytes an empty file is cut, too, as that sets its time.
  if (!end || (*end > 0 && file_.GetSize() <= *end) || !IsRegularFile(file_)) return {};
  const auto size = static_cast<off_t>(*end);
  Status status;
  RunWithOpenersUid([&] {
    status = Status::FromSystemResult(
        Retry([&] { return ftruncate(file_.GetDescriptor(), size); }) == 0);
  });
  transfer_.KeepLossError(status.GetId());
  return status;
}

Status LocalFileHandle::CheckStillWanted() const {
  return owner_->GetSession().IsEnding() ? Status(ECANCELED) : Status();
}

void LocalFileHandle::Hash(const char* algorithm, uint64_t offset, uint64_t length,
                           Completion<std::vector<uint8_t>> done) {
  CryptUtils::Hasher hasher(algorithm);
  if (!hasher) {
    return done(Status(VReportMessageParams(msg::AlgorithmNotSupported).With(algorithm)),
                std::nullopt);
  }
  if (const Status status = CheckRegularFile(); !status) return done(status, std::nullopt);
  constexpr uint64_t kLargestBlock = 128 * 1024;
  std::vector<uint8_t> block(length == 0 ? kLargestBlock : std::min(length, kLargestBlock));
  uint64_t hashed = 0;
  while (length == 0 || hashed < length) {
    if (const Status status = CheckStillWanted(); !status) return done(status, std::nullopt);
    const uint64_t wanted = length == 0 ? block.size() : length - hashed;
    size_t count;
    const Status status = ReadAt(std::span(block).first(std::min<uint64_t>(wanted, block.size())),
                                 offset + hashed, Counting::None, count);
    if (status.GetId() == msg::EndOfFile && length == 0 && hashed > 0) break;
    if (!status) return done(status, std::nullopt);
    hasher.Update(block.data(), count);
    hashed += count;
  }
  std::vector<uint8_t> digest(hasher.GetDigestSize());
  (void)hasher.Final(digest.data(), digest.size());
  done({}, std::move(digest));
}

// ---- Attributes. ----

void LocalFileHandle::Stat(uint32_t, AttribCompletion done) {
  SSH2::SftpAttrib attributes(owner_->GetAttributeVersion());
  Status status;
  RunWithOpenersUid([&] {
    status = Status::FromSystemResult(attributes.FromFileDescriptor(file_.GetDescriptor()));
  });
  transfer_.lastError = status.GetId();
  done(status, status ? std::optional(std::move(attributes)) : std::nullopt);
}

// After a lost write, a client that sets the full size would make the file look whole.
bool LocalFileHandle::WouldHideLoss(uint64_t size) const {
  return transfer_.gap.IsOpen() && size > file_.GetSize();
}

void LocalFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) {
  const int file = file_.GetDescriptor();
  const bool hasSize = attributes.Has(SSH2::sftp_attr::kSize);
  SSH2::SftpAttrib allowed = attributes;
  owner_->DropForbiddenAccess(file, allowed);
  Status status = hasSize ? begun_ : Status();
  if (hasSize && status && WouldHideLoss(attributes.size)) status = Status(transfer_.lossError);
  if (status) RunAsOpener([&] { status = Status::FromSystemResult(allowed.ApplyToFile(file)); });
  if (status && hasSize) transfer_.gap.OnResized(attributes.size);
  // An upload is a success even if its mode or times can't be set.
  if (status || hasSize) transfer_.lastError = status.GetId();
  done(status);
}

// ---- The end. ----

Status LocalFileHandle::Close(uint32_t reason) {
  if (!file_.IsOpen()) return Status(EBADF);
  Status status = reason == 0 ? CutOffRest() : Status();
  if (status && transfer_.gap.IsWithinData()) status = Status(transfer_.lossError);
  if (status && isDeletedWhenBroken_) RunAsOpener([&] { status = CloseCopy(file_); });
  const bool isWhole = status && reason == 0 && transfer_.lossError == 0;
  if (replaced_.name) {
    RunAsOpener([&] {
      if (isWhole) {
        status = FinishReplacing(file_, replaced_);
      } else {
        GiveUpReplacing(replaced_);
      }
    });
  }
  if (!isWhole && isDeletedWhenBroken_) RunAsOpener([&] { DeletePart(); });
  if (isWhole && status && NeedsCurrentPath() && HasLostName()) TakeCurrentName();
  const Status closed = Status::FromSystemResult(file_.Close());
  if (status) status = closed;
  transfer_.KeepLossError(status.GetId());
  ReportTransfer(transfer_, reason);
  return status;
}

// Whether the path by which the file was opened leads to another file now, or to none.
bool LocalFileHandle::HasLostName() const {
  struct stat opened, found;
  std::string path;
  if (!file_.GetStatus(&opened) || !ToSystemPath(GetRealPath(), path)) return false;
  return stat(path.c_str(), &found) == 0 ? !IsSameFile(opened, found) : errno == ENOENT;
}

// Some clients rename a file that they have open, and the trigger gets the new name. No trigger
// runs for a file that has been deleted or replaced, or moved out of the client's roots.
void LocalFileHandle::TakeCurrentName() {
  const VString path = FindCurrentPath(file_);
  VString shown = path;
  if (path.IsEmpty() || !owner_->RealToClientPath(shown)) return SuppressTriggers();
  SetRealPath(path);
}

// Deletes the part of a new file that has come. If it stayed, the client's next try could fail, as
// it may again demand that no file has the name.
void LocalFileHandle::DeletePart() const {
  const bool holdsOnlyThisUpload = file_.GetSize() <= transfer_.bytesReceived && !HasLostName();
  const HeldName name(FindCurrentPath(file_), Links::Refuse);
  if (holdsOnlyThisUpload && name) Unlink(name.GetFolder(), name.GetName());
}

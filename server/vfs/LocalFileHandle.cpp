#include "server/vfs/LocalFileHandle.h"

#include <sys/stat.h>

#include <algorithm>

#include "CommonCrypto/Hasher.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/algorithms/AlgorithmMessages.h"

// ---- Opening. ----

static FileDisposition GetDisposition(uint32_t flags) {
  switch (flags & open_flag::kDispositionMask) {
    case open_flag::kCreateNew:
      return FileDisposition::CreateNew;
    case open_flag::kOpenExisting:
      return FileDisposition::OpenExisting;
    case open_flag::kOpenOrCreate:
      return FileDisposition::OpenAlways;
    case open_flag::kTruncateExisting:
      return FileDisposition::TruncateExisting;
    default:
      return FileDisposition::CreateAlways;
  }
}

static uint32_t GetDataAccess(const OpenRequest& request) {
  const uint32_t access = request.access & (kReadData | kWriteData | kAppendData);
  const bool appends = request.flags & (open_flag::kAppend | open_flag::kAppendAtomic);
  return appends ? (access & ~kWriteData) | kAppendData : access;
}

static FileShare GetShare(uint32_t flags) {
  const auto allows = [&](uint32_t block, FileShare share) {
    return flags & block ? 0 : static_cast<int>(share);
  };
  return static_cast<FileShare>(allows(open_flag::kBlockRead, FileShare::Read) |
                                allows(open_flag::kBlockWrite, FileShare::Write));
}

Status LocalFileHandle::Open(const VString& path, const OpenRequest& request, Links links) {
  TakeUser();
  SetRealPath(path);
  const uint32_t access = GetDataAccess(request);
  transfer_.mayCreate = IsCreating(request.flags);
  transfer_.canRead = access & kReadData;

  file_.SetShareMode(GetShare(request.flags));
  file_.SetOpener(GetOpener(links));

  const SSH2::SftpAttrib& attributes = request.attributes;
  const bool hasMode = attributes.Has(SSH2::sftp_attr::kPermissions);
  const bool ignoresMode =
      attributes.version <= 3 && owner_->GetSession().GetConfig()->SFTPIgnoreCreatePermissions;
  if (hasMode && !ignoresMode) {
    file_.SetSecurityAttributes(VSecurityAttributes(attributes.permissions & 0777));
  }

  std::string native;
  if (!ToSystemPath(path, native)) return Status::FromSystemResult(false);
  // Version 6 means the permissions as they are, whatever the user's umask.
  const bool isExact = hasMode && attributes.version >= 6;
  const mode_t mask = isExact ? umask(0) : 0;
  const Status status =
      Status::FromSystemResult(file_.Open(native.c_str(), access, GetDisposition(request.flags)));
  if (isExact) umask(mask);
  return status;
}

// ---- Data. ----

void LocalFileHandle::RunWithOpenersUid(const std::function<void()>& work) const {
  user_ ? RunAsWriter(*user_, work) : work();
}

Status LocalFileHandle::ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                               size_t& count) {
  count = 0;
  Status status(EBADF);
  const auto read = [&] {
    const bool isRead = file_.ReadAt(buffer.data(), buffer.size(), offset, &count);
    status = Status::FromSystemResult(isRead && count > 0);
  };
  // What a file in /proc or on a network file system yields depends on who reads it.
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

void LocalFileHandle::Write(SSH2::SSHPacket::Bytes data, IUnknown*, uint64_t offset,
                            StatusCompletion done) {
  Status status;
  const auto write = [&] {
    // A disk that fills up takes a part; the rest then fails.
    while (!data.empty() && status) {
      size_t count;
      status = Status::FromSystemResult(file_.WriteAt(data.data(), data.size(), offset, &count));
      transfer_.bytesReceived += count;
      offset += count;
      data = data.subspan(count);
    }
  };
  RunWithOpenersUid(std::ref(write));
  transfer_.lastError = status.GetId();
  transfer_.KeepLoss(status.GetId());
  done(status);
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

void LocalFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) {
  Status status(EACCES);
  if (MayChangeAttributes()) {
    RunAsOpener(
        [&] { status = Status::FromSystemResult(attributes.ApplyToFile(file_.GetDescriptor())); });
  }
  transfer_.lastError = status.GetId();
  RunAsSelf([&] { done(status); });
}

// ---- The end. ----

Status LocalFileHandle::Close(uint32_t reason) {
  if (!file_.IsOpen()) return Status(EBADF);
  const Status status = Status::FromSystemResult(file_.Close());
  transfer_.KeepLoss(status.GetId());
  ReportTransfer(transfer_, reason);
  return status;
}

#include "server/vfs/LocalFileHandle.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"
#include "ssh/algorithms/AlgorithmMessages.h"

// ---- Opening. ----

// A file that is there is emptied later.
static FileDisposition GetDisposition(uint32_t flags) {
  if (!IsCreating(flags)) return FileDisposition::OpenExisting;
  const bool mustBeNew = (flags & open_flag::kDispositionMask) == open_flag::kCreateNew;
  return mustBeNew ? FileDisposition::CreateNew : FileDisposition::OpenAlways;
}

static uint32_t GetDataAccess(const OpenRequest& request) {
  uint32_t access = request.access & (kReadData | kWriteData | kAppendData);
  // Some clients have a file emptied that they only want to read. Opened for writing, it is sure
  // that they may, before the uploads of others end.
  const bool writes = IsWriting(access);
  if (!writes && IsEmptying(request.flags)) access |= kWriteData;
  const bool appends = request.flags & (open_flag::kAppend | open_flag::kAppendAtomic);
  return appends ? (access & ~kWriteData) | kAppendData : access;
}

Status LocalFileHandle::Open(const VString& path, const OpenRequest& request, Links links) {
  TakeUser();
  SetRealPath(path);
  const uint32_t access = GetDataAccess(request);
  transfer_.isUpload = IsCreating(request.flags) || IsEmptying(request.flags) || request.mayReplace;
  transfer_.canRead = access & kReadData;
  appends_ = IsOnlyAppending(access);
  if (request.keepsContent) end_ = 0;

  file_.SetOpener(GetOpener(links));

  const SSH2::SftpAttrib& attributes = request.attributes;
  const bool hasMode = HasWantedMode(attributes, owner_->GetSession());
  if (hasMode) {
    file_.SetSecurityAttributes(VSecurityAttributes(attributes.permissions & 0777));
  }

  std::string native;
  if (!ToSystemPath(path, native)) return Status::FromSystemResult(false);
  // Version 6 means the permissions as they are, whatever the user's umask.
  const bool isExact = hasMode && attributes.version >= 6;
  const mode_t mask = isExact ? umask(0) : 0;
  Status status = OpenFile(native.c_str(), access, request);
  if (isExact) umask(mask);
  if (status.GetId() == EACCES && request.mayTakeName) {
    status = OpenReplacement(path, request, links);
  }
  // SFTP's clients may work on with a file that they have deleted. Some file systems know of no
  // file how many names it has.
  const bool isUpload = turn_ && !request.isDownload;
  mustKeepName_ =
      isUpload && owner_->GetProtocol() != VirtualFileSystem::Protocol::Sftp && HasName();
  if (status && isUpload) place_ = FindPresentPath(file_);
  if (status && request.isTry) {
    try_ = {path, links};
    NoteWritten();
  }
  return status;
}

// The turn is that of the file which has the name, as for those who can write it.
Status LocalFileHandle::OpenReplacement(const VString& path, const OpenRequest& request,
                                        Links links) {
  Replacement& replacement = replacement_.emplace(path, links);
  const int made = replacement ? replacement.Create() : -1;
  if (made == -1) {
    const int error = VGetLastError();
    replacement_.reset();
    return Status(error == ENOSPC || error == EDQUOT ? error : EACCES);  // EACCES without it
  }
  OpenRequest whole = request;
  whole.keepsContent = true;
  whole.version.clear();  // which the file keeps until then
  file_.AttachDescriptor(fcntl(replacement.GetReplaced().GetDescriptor(), F_DUPFD_CLOEXEC, 0));
  Status status = TakeTurn(whole, /*isNew=*/false, /*mayBeGone=*/false);
  if (status && turn_) status = turn_->Take(0);
  replacement.NoteVersion();
  file_.Close();
  file_.AttachDescriptor(made);
  if (!status) {
    file_.Close();
    replacement.Discard();
    replacement_.reset();
  }
  return status;
}

Status LocalFileHandle::OpenFile(const char* path, uint32_t access, const OpenRequest& request) {
  const Status status = UploadTurn::OpenInTurn([&](bool mayBeGone) {
    if (IsCreating(request.flags)) {
      const VString user(owner_->GetSession().GetUser()->GetUserName());
      turn_.emplace().AnnounceFile(user, GetRealPath());
    }
    VSetLastError(0);
    bool isOpen = file_.Open(path, access, GetDisposition(request.flags));
    const bool exists = VGetLastError() == EEXIST;
    if (!isOpen && exists && request.isTry) {
      isOpen = file_.Open(path, access, FileDisposition::OpenExisting);
      if (!isOpen) return Status(VGetLastError() == ENOENT ? ESTALE : EEXIST);
    }
    if (!isOpen) return Status::FromSystemResult(false);
    const bool isNew = IsCreating(request.flags) && !exists;
    return TakeTurn(request, isNew, mayBeGone);
  });
  if (!status) {
    file_.Close();
    turn_.reset();
  }
  return status;
}

Status LocalFileHandle::TakeTurn(const OpenRequest& request, bool isNew, bool mayBeGone) {
  auto claim = UploadTurn::FindClaim(*owner_, request);
  if (!claim) {
    turn_.reset();
    return {};
  }
  claim->isLooking = request.mayReplace && !isNew;
  // Who may be refused yet takes nothing from the others.
  if (claim->isLooking || (request.isTry && !isNew)) claim->isWhole = false;
  if (!turn_) turn_.emplace();
  const Status status = turn_->EnterOpen(file_, *claim, isNew, mayBeGone);
  if (status && claim->isLooking) return TakeWantedFile(request);
  if (!status || !request.isTry) return status;
  if (isNew) {
    turn_->SetCreated();
    return status;
  }
  // Somebody else may have put a file of his in its place, or written to it.
  const auto written = turn_->TakeOwnTry();
  struct stat found;
  const bool isOwn = written && file_.GetStatus(&found) && written == UploadTurn::Look(found);
  return isOwn ? turn_->Empty(file_) : Status(EEXIST);
}

Status LocalFileHandle::TakeWantedFile(const OpenRequest& request) {
  SSH2::SftpAttrib found(owner_->GetAttributeVersion());
  if (!found.FromFileDescriptor(file_.GetDescriptor())) return Status::FromSystemResult(false);
  Status wanted = request.mayReplace(found);
  if (!wanted && turn_->HasPartOfSave(file_)) wanted = {};
  // With its first byte, another has the file.
  const bool beginsLater = request.keepsContent || !IsEmptying(request.flags);
  return !wanted || beginsLater ? wanted : turn_->Empty(file_);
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
  if (const Status whole = turn_ ? turn_->CheckRead(offset, count) : Status(); !whole) {
    status = whole;
    count = 0;
  }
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

void LocalFileHandle::WriteData(SSH2::SSHPacket::Bytes data, IUnknown*, uint64_t offset,
                                StatusCompletion done) {
  // He counts on, as if each of his writes had gone well, and others append to the same file.
  uint64_t told = offset;
  if (appends_) offset = file_.GetSize();  // whatever he says
  Status status = turn_ ? turn_->BeginWrite(offset, data.size()) : Status();
  if (!status) {
    transfer_.gap.OnLost(told, told + data.size());
    return done(status);
  }
  const auto write = [&] {
    // A disk that fills up takes a part; the rest then fails.
    while (!data.empty() && status) {
      size_t count;
      status = Status::FromSystemResult(file_.WriteAt(data.data(), data.size(), offset, &count));
      transfer_.bytesReceived += count;
      transfer_.gap.OnWritten(told, told + count);
      offset += count;
      told += count;
      data = data.subspan(count);
    }
  };
  RunWithOpenersUid(std::ref(write));
  if (!status) transfer_.gap.OnLost(told, told + data.size());
  if (end_) end_ = std::max(*end_, offset);
  if (try_ || isCutWhenBroken_) NoteWritten();
  if (turn_) turn_->EndWrite();
  transfer_.lastError = status.GetId();
  if (status.GetId() != EBADF) transfer_.isUpload = true;
  done(status);
}

void LocalFileHandle::Sync(StatusCompletion done) {
  const Status status = Status::FromSystemResult(fsync(file_.GetDescriptor()) == 0);
  transfer_.KeepLoss(status.GetId());
  done(status);
}

bool LocalFileHandle::HasBeenStoredSince(IClientSession::Moment moment) const {
  struct stat found;
  return file_.GetStatus(&found) &&
         UploadTurn::HasBeenStoredSince(UploadTurn::Identify(found), moment);
}

int64_t LocalFileHandle::GetTimeBeforeUpload() const {
  struct stat found;
  return file_.GetStatus(&found) ? UploadTurn::FindTimeBefore(UploadTurn::Identify(found))
                                 : kUnknownTime;
}

// btrfs writes beside what there is, and frees that only once none of it is left: the disk, or a
// quota, would need room for both versions.
bool LocalFileHandle::NeedsRoomForBoth() const {
  struct statfs volume;
  return fstatfs(file_.GetDescriptor(), &volume) == 0 && volume.f_type == BTRFS_SUPER_MAGIC;
}

// Whoever sends the file onto itself reads it here, or downloads it.
bool LocalFileHandle::MayBeItsOwnSource() const {
  const IClientSession& session = owner_->GetSession();
  const AddressPointer client = session.GetClientAddress(), server = session.GetServerAddress();
  return !client || !server || IsSameHost(*client, *server) || (turn_ && turn_->IsDownloaded());
}

void LocalFileHandle::CutWhenBroken() {
  isCutWhenBroken_ = true;
  if (end_ && NeedsRoomForBoth() && !MayBeItsOwnSource() && CutOffRest()) return;
  if (!end_) end_ = 0;
  CutWhenSilent(0);
}

// Downloads don't wait for ever, and would get the rest of the old file behind what has come.
void LocalFileHandle::CutWhenSilent(uint64_t lastEnd) {
  constexpr uint32_t kSeconds = 12, kLeastRate = 1000;  // sooner than they go on
  silence_.Set(kSeconds, [this, lastEnd] {
    if (!end_) return;
    const bool isSilent = *end_ - lastEnd < kSeconds * kLeastRate;
    if (!isSilent || !HasOwnPart()) return CutWhenSilent(*end_);
    (void)CutOffRest();  // what fails here fails again at the end
  });
}

// What lies behind an upload that fails may be somebody else's, who has stored the file since. And
// what its user is downloading may be what he sends back.
bool LocalFileHandle::HasOwnPart() const {
  const bool isPart = isCutWhenBroken_ && end_ && *end_ > 0 && IsAsWritten();
  return isPart && (!turn_ || !turn_->IsDownloaded());
}

Status LocalFileHandle::CutOffRest() {
  const auto end = std::exchange(end_, {});
  // A file that nothing was written to still gets the time of its upload.
  if (!end) return {};
  if ((*end > 0 && file_.GetSize() <= *end) || !IsRegularFile(file_)) {
    if (turn_) turn_->NoteCut();
    return {};
  }
  SSH2::SftpAttrib attributes(6);
  attributes.SetSize(*end);
  const auto cut = [&] {
    Status status;
    RunWithOpenersUid(
        [&] { status = Status::FromSystemResult(attributes.ApplyToFile(file_.GetDescriptor())); });
    if (try_ || isCutWhenBroken_) NoteWritten();
    return status;
  };
  const Status status = turn_ ? turn_->ChangeWhole(cut) : cut();
  transfer_.KeepLoss(status.GetId());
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

// It would be as long as if all had come, and clients take that for whole.
bool LocalFileHandle::WouldHideLoss(uint64_t size) const {
  return transfer_.gap.IsOpen() && size > file_.GetSize();
}

void LocalFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) {
  const int file = file_.GetDescriptor();
  SSH2::SftpAttrib allowed = attributes;
  owner_->DropFolderAccess(file, allowed);
  const auto apply = [&] {
    Status status;
    RunAsOpener([&] { status = Status::FromSystemResult(allowed.ApplyToFile(file)); });
    return status;
  };
  Status status(EACCES);
  if (MayChangeAttributes()) {
    const bool isReplaced = turn_ && turn_->IsReplaced();
    const bool hasSize = attributes.Has(SSH2::sftp_attr::kSize);
    status = isReplaced                                  ? Status(msg::UploadReplaced)
             : hasSize && WouldHideLoss(attributes.size) ? Status(transfer_.lostData)
             : hasSize && turn_                          ? turn_->ChangeWhole(apply)
                                                         : apply();
  }
  if (status && attributes.Has(SSH2::sftp_attr::kSize)) transfer_.gap.OnCut(attributes.size);
  // An upload is whole without the mode and the times that it was to get.
  if (status || attributes.Has(SSH2::sftp_attr::kSize)) transfer_.lastError = status.GetId();
  RunAsSelf([&] { done(status); });
}

// ---- The end. ----

Status LocalFileHandle::Close(uint32_t reason) {
  if (!file_.IsOpen()) return Status(EBADF);
  const bool isGone = mustKeepName_ && HasLostData();
  const Status cut = reason == 0 || HasOwnPart() ? CutOffRest() : Status();
  struct stat written;
  if (!transfer_.IsUpload() && file_.GetStatus(&written) &&
      transfer_.HasAllOf(static_cast<uint64_t>(written.st_size))) {
    UploadTurn::ForgetLosses(*owner_->GetSession().GetUser(), UploadTurn::Identify(written));
  }
  if (replacement_ && turn_ && file_.GetStatus(&written)) turn_->NoteSuccessor(written);
  if (turn_ && transfer_.IsUpload() && !replacement_) TakePresentName();
  Status status = Status::FromSystemResult(file_.Close());
  if (status) status = cut;
  if (status && isGone) status = Status(msg::UploadedFileGone);
  if (status && transfer_.gap.IsWithinData()) status = Status(transfer_.lostData);
  // What has failed still has its turn while it is deleted.
  const bool isWhole = status && reason == 0 && transfer_.lostData == 0;
  const bool isReplaced = turn_ && (isWhole ? turn_->IsReplacedAtEnd() : turn_->IsReplaced());
  if (status && isReplaced) status = Status(msg::UploadReplaced);
  if (replacement_) {
    RunAsOpener([&] {
      if (isWhole && status) {
        status = replacement_->TakeName();
      } else {
        replacement_->Discard();
      }
    });
  }
  if (turn_ && (isGone || isReplaced)) NoteWinner();
  transfer_.KeepLoss(status.GetId());
  ReportTransfer(transfer_, reason);
  if (try_ && (reason != 0 || transfer_.lostData != 0)) RunAsOpener([this] { DeleteTry(); });
  turn_.reset();
  return status;
}

bool LocalFileHandle::HasName() const {
  struct stat found;
  return file_.GetStatus(&found) && found.st_nlink > 0;
}

// A job that picks up an empty mark at once has all of it.
bool LocalFileHandle::HasLostData() const {
  struct stat found;
  return !file_.GetStatus(&found) || (found.st_nlink == 0 && found.st_size > 0);
}

// Clients give a file another name while they send it, and a trigger is to find it. Where it left
// the client's roots, it is no business of his triggers.
void LocalFileHandle::TakePresentName() {
  const VString place = FindPresentPath(file_);
  VString shown = place;
  if (!place.IsEmpty() && place != place_ && owner_->RealToClientPath(shown)) SetRealPath(place);
}

// What has the name now.
void LocalFileHandle::NoteWinner() const {
  struct stat winner;
  bool isThere = false;
  RunAsOpener([&] {
    std::string name;
    isThere = replacement_ ? replacement_->FindPresent(winner)
                           : ToSystemPath(place_, name) && lstat(name.c_str(), &winner) == 0;
  });
  if (isThere) turn_->NoteWinner(winner);
}

// Programs of this machine take no turns.
bool LocalFileHandle::IsAsWritten() const {
  struct stat found;
  return file_.GetStatus(&found) && UploadTurn::Look(found) == UploadTurn::Look(written_);
}

void LocalFileHandle::NoteWritten() {
  if (file_.GetStatus(&written_) && turn_) turn_->SetWritten(UploadTurn::Look(written_));
}

// A part of a file that was to be new would keep its client from trying again.
void LocalFileHandle::DeleteTry() {
  if (turn_ && !turn_->BeginDeletion()) return;
  const HeldName name(try_->path, try_->links);
  if (name) DeleteUnchanged(name.GetFolder(), name.GetName(), written_);
}

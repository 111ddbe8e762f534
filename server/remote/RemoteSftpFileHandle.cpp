#include "server/remote/RemoteSftpFileHandle.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/UploadWait.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/client/SftpClientMessages.h"

// Megabytes may still be on a slow line. A server that falls silent loses its connection.
static constexpr std::chrono::hours kLongestFlush{1};

static constexpr uint32_t kIdentifying = SSH2::sftp_attr::kSize | SSH2::sftp_attr::kModifyTime;

// Only the number is kept for the log, and a server's own words would be missing in the text.
uint32_t RemoteSftpFileHandle::GetLoss(const Status& status) const {
  return status.GetId() == msg::SftpServerFailure ? EIO : status.GetId();
}

// The server may have opened the file for more than was asked, and so for more than the root's
// rights allow: what the handle can do is decided here.
RemoteSftpFileHandle::RemoteSftpFileHandle(VirtualFileSystem& owner, SSH2::SftpHandlePointer file,
                                           const OpenRequest& request, uint64_t size,
                                           RemoteTrafficPointer traffic)
    : IFileHandle(owner),
      file_(std::move(file)),
      traffic_(std::move(traffic)),
      reads_(std::make_shared<ReadAhead>(file_, traffic_, size)),
      writes_(std::make_shared<WriteBehind>(file_, traffic_, request.turn)),
      canWrite_(IsWriting(request.access)),
      appendsStream_(IsOnlyAppending(request.access) &&
                     owner.GetProtocol() != VirtualFileSystem::Protocol::Sftp),
      size_(size),
      turn_(request.turn) {
  transfer_.isUpload = IsCreating(request.flags) || IsEmptying(request.flags);
  transfer_.canRead = request.access & file_access::kReadData;
  if (request.flags & open_flag::kTextMode) position_ = 0;
}

// ---- Data. ----

void RemoteSftpFileHandle::Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                                Completion<size_t> done) {
  if (!transfer_.canRead || file_->IsClosed()) return done(Status(EBADF), {});
  reads_->Read(buffer, position_.value_or(offset),
               [this, self = Self::Retain(this), offset, counting, done = std::move(done)](
                   Status status, std::optional<size_t> count) {
                 size_t taken = count.value_or(0);
                 const Status whole = turn_ ? turn_->CheckRead(offset, taken) : Status();
                 if (!whole) {
                   status = whole;
                   count.reset();
                 }
                 // What was written before isn't in these bytes.
                 if (!writes_->GetFailure()) {
                   status = writes_->GetFailure();
                   count.reset();
                 }
                 if (position_) *position_ += count.value_or(0);
                 if (counting == Counting::Transfer) {
                   transfer_.bytesSent += count.value_or(0);
                   transfer_.reachedEnd |= status.GetId() == msg::EndOfFile;
                   transfer_.lastError = status.GetId();
                 }
                 done(status, count);
               });
}

void RemoteSftpFileHandle::WriteData(SSH2::SSHPacket::Bytes data, IUnknown*, uint64_t offset,
                                     StatusCompletion done) {
  if (!canWrite_ || file_->IsClosed()) return done(Status(EBADF));
  if (position_) offset = std::exchange(*position_, *position_ + data.size());
  hasWritten_ = transfer_.isUpload = true;
  ReadAhead::OnChange(*traffic_, offset, offset + data.size());
  if (appendsStream_) {
    return Append(std::make_shared<std::vector<uint8_t>>(data.begin(), data.end()), 0, offset,
                  std::move(done));
  }
  writes_->Write(data, offset, std::move(done));
  if (!tryPath_.IsEmpty()) NoteWritten();
}

// The server would put the next piece right behind one that it has refused, and nobody could cut it
// off there: others append to the file, too. So each waits for the answer to the one before.
void RemoteSftpFileHandle::Append(std::shared_ptr<std::vector<uint8_t>> data, size_t from,
                                  uint64_t offset, StatusCompletion done) {
  const auto rest = SSH2::SSHPacket::Bytes(*data).subspan(from);
  const auto size = std::min<size_t>(rest.size(), file_->GetChannel().GetLongestWrite());
  writes_->WriteAtOnce(rest.first(size), offset);
  Confirm([=, self = Self::Retain(this)](const Status& status) {
    if (!status || size == rest.size()) return done(status);
    self->Append(data, from + size, offset + size, done);
  });
}

void RemoteSftpFileHandle::Confirm(StatusCompletion done) {
  writes_->Confirm([self = Self::Retain(this), done = std::move(done)](const Status& status) {
    self->transfer_.KeepLoss(self->GetLoss(status));
    done(status);
  });
}

void RemoteSftpFileHandle::Sync(StatusCompletion done) {
  Confirm([self = Self::Retain(this), done = std::move(done)](const Status& status) {
    if (!status || self->file_->IsClosed()) return done(status);
    self->file_->GetChannel().Sync(*self->file_, ToStatusSink(Later(done)));
  });
}

// ---- Attributes. ----

int64_t RemoteSftpFileHandle::GetTimeBeforeUpload() const {
  return UploadTurn::FindTimeBefore(UploadTurn::IdentifyOnServer(GetRealPath()));
}

void RemoteSftpFileHandle::Stat(uint32_t attributes, AttribCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF), {});
  traffic_->Flush();
  file_->GetChannel().FStat(*file_, attributes,
                            ToStatSink(Later(std::move(done)), owner_->GetAttributeVersion()));
}

void RemoteSftpFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes,
                                           StatusCompletion done) {
  if (!MayChangeAttributes()) return done(Status(EACCES));
  const bool mayBeFolder = !canWrite_;
  if (!mayBeFolder || !attributes.SetsAccess() || owner_->MayChangeFolders(/*areLocal=*/false)) {
    return SendAttributes(attributes, std::move(done));
  }
  Stat(SSH2::sftp_attr::kPermissions,
       [self = Self::Retain(this), attributes, done = std::move(done)](const Status& known,
                                                                       const auto& found) {
         const bool isFile = known && found->type == SSH2::SftpFileType::Regular;
         isFile ? self->SendAttributes(attributes, done) : done(known ? Status(EACCES) : known);
       });
}

void RemoteSftpFileHandle::SendAttributes(const SSH2::SftpAttrib& attributes,
                                          StatusCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF));
  if (const Status allowed = CheckMode(attributes); !allowed) return done(allowed);
  if (turn_ && turn_->IsReplaced()) return done(Status(msg::UploadReplaced));
  traffic_->Flush();
  if (attributes.Has(SSH2::sftp_attr::kSize)) {
    // It would be as long as if all had come. What is still to be written for a client who has left
    // is refused, but perhaps not yet.
    const bool isLeft = owner_->GetSession().IsEnding();
    const Status written = isLeft ? Status(ECANCELED) : writes_->GetFailure();
    if (!written && attributes.size > 0) return done(written);
    ReadAhead::OnChange(*traffic_, attributes.size);
    done = [writes = writes_, size = attributes.size, done = std::move(done)](const Status& cut) {
      if (cut) writes->OnCut(size);
      done(cut);
    };
    if (turn_) {
      Status turn = turn_->BeginChange();
      if (turn && attributes.size == 0) {
        turn = AwaitEarlierWrites(*turn_);
        if (!turn) turn_->EndChange();
      }
      if (!turn) return done(turn);
      done = [turn = turn_, done = std::move(done)](const Status& status) {
        turn->EndChange();
        done(status);
      };
    }
  }
  file_->GetChannel().FSetStat(*file_, attributes, ToStatusSink(Later(std::move(done))));
}

// ---- The end. ----

Status RemoteSftpFileHandle::Close(uint32_t reason) {
  if (file_->IsClosed()) return Status(EBADF);
  const auto self = Self::Retain(this);
  reads_->Close();
  Status status = CloseOnServer(reason != 0 || !writes_->GetFailure());
  if (status && writes_->HasGapWithinData()) status = Status(transfer_.lostData);
  const bool hasLostFile = canWrite_ && turn_ && turn_->HasLostFile();
  const bool isWhole = status && reason == 0 && transfer_.lostData == 0;
  const bool isReplaced = turn_ && (isWhole ? turn_->IsReplacedAtEnd() : turn_->IsReplaced());
  if (status && isReplaced) status = Status(msg::UploadReplaced);
  const bool mustKeepName = owner_->GetProtocol() != VirtualFileSystem::Protocol::Sftp;
  transfer_.bytesReceived = writes_->GetBytesConfirmed();
  const bool hasLostData = hasLostFile && transfer_.bytesReceived > 0;
  if (status && mustKeepName && hasLostData) status = Status(msg::UploadedFileGone);
  if (!transfer_.IsUpload() && transfer_.HasAllOf(size_)) {
    UploadTurn::ForgetLosses(*owner_->GetSession().GetUser(),
                             UploadTurn::IdentifyOnServer(GetRealPath()));
  }
  transfer_.KeepLoss(GetLoss(status));
  ReportTransfer(transfer_, reason);
  if (!tryPath_.IsEmpty() && (reason != 0 || transfer_.lostData != 0)) DeleteTry();
  return status;
}

void RemoteSftpFileHandle::BeginTry(const VString& pathOnServer) {
  tryPath_ = pathOnServer;
  NoteWritten();
}

// Nobody waits for the answer.
void RemoteSftpFileHandle::NoteWritten() {
  traffic_->Flush();
  file_->GetChannel().FStat(
      *file_, kIdentifying, [self = Self::Retain(this)](const auto&, auto found) {
        if (!found) return;
        const auto& time = found->modifyTime;
        if (self->turn_) {
          self->turn_->SetWritten({found->size, time.seconds, time.nanoseconds});
        }
        self->written_ = std::move(found);
      });
}

void RemoteSftpFileHandle::DeleteTry() {
  if (!written_ || (turn_ && !turn_->BeginDeletion())) return;
  if (!IsAsWritten(tryPath_)) return;
  SSH2::SftpChannel& channel = file_->GetChannel();
  const auto rename = [&channel](const VString& from, const VString& to) {
    return WaitFor([&](auto done) { channel.Rename(from, to, 0, ToStatusSink(std::move(done))); });
  };
  // Another may have taken its place just after the look, and then gets it back. Where the server
  // renames nothing, a second look has to do.
  const std::string_view path = tryPath_;
  const VString folder(path.substr(0, path.rfind('/') + 1));
  const VString aside = folder + VString(MakeFreeName("deleted"));
  const bool isAside = rename(tryPath_, aside).Succeeded();
  const VString& left = isAside ? aside : tryPath_;
  if (IsAsWritten(left)) {
    (void)WaitFor([&](auto done) { channel.Remove(left, ToStatusSink(std::move(done))); });
  } else if (isAside) {
    (void)rename(aside, tryPath_);
  }
}

bool RemoteSftpFileHandle::IsAsWritten(const VString& pathOnServer) const {
  SSH2::SftpAttrib found(written_->version);
  const Status status = WaitFor(found, [&](auto done) {
    file_->GetChannel().LStat(pathOnServer, kIdentifying,
                              ToStatSink(std::move(done), written_->version));
  });
  return status && found.size == written_->size && found.modifyTime == written_->modifyTime;
}

// Clients who go on behind a broken upload ask for its size. Those of SFTP know what has failed.
Status RemoteSftpFileHandle::SettleStream(bool isBroken) {
  const bool isStream =
      owner_->GetProtocol() != VirtualFileSystem::Protocol::Sftp && !appendsStream_;
  const bool isDeleted = !tryPath_.IsEmpty();  // if it fails
  if (!isStream || isDeleted) return {};
  Status written;
  if (writes_->MayGetGap()) {
    if (isBroken && turn_) turn_->BeginDeletion();  // or he would be back before the end is sure
    CompletionWaiter writing(kLongestFlush);
    writes_->Confirm(writing.GetCompletion());
    written = writing.Wait();
  }
  if (const auto gap = writes_->FindGap()) CutAt(*gap);
  return written;
}

// What lies behind this upload is a piece of another one.
void RemoteSftpFileHandle::CutAt(const WriteBehind::Gap& gap) {
  SSH2::SftpAttrib attributes(owner_->GetAttributeVersion());
  const Status known =
      WaitFor(attributes, [this](auto done) { Stat(SSH2::sftp_attr::kSize, std::move(done)); });
  const bool isOwnEnd = known && attributes.size > gap.begin && attributes.size <= gap.end;
  if (!isOwnEnd || (turn_ && (!turn_->BeginDeletion() || !turn_->BeginChange()))) return;
  attributes = SSH2::SftpAttrib(owner_->GetAttributeVersion());
  attributes.SetSize(gap.begin);
  (void)WaitFor([&](auto done) {
    file_->GetChannel().FSetStat(*file_, attributes, ToStatusSink(std::move(done)));
  });
  if (turn_) turn_->EndChange();
}

Status RemoteSftpFileHandle::CloseOnServer(bool isBroken) {
  traffic_->Flush();
  SSH2::SftpChannel& channel = file_->GetChannel();
  const Status settled = channel.IsClosed() ? Status() : SettleStream(isBroken);
  const bool isLost = channel.IsClosed();
  CompletionWaiter closing(kLongestFlush), writing(kLongestFlush);
  channel.CloseHandle(*file_, ToStatusSink(closing.GetCompletion()));
  writes_->Confirm(writing.GetCompletion());
  const Status closed = closing.Wait(), written = writing.Wait();
  if (!settled || !written) return settled ? written : settled;
  // Only the answer to the close says that the server keeps what it was sent.
  return isLost && canWrite_ ? Status(msg::SftpChannelClosed) : closed;
}

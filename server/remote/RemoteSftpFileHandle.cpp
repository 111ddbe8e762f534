#include "server/remote/RemoteSftpFileHandle.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/client/SftpClientMessages.h"

static constexpr uint32_t kIdentifying = SSH2::sftp_attr::kSize | SSH2::sftp_attr::kModifyTime;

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
      canWrite_(request.access & (file_access::kWriteData | file_access::kAppendData)),
      turn_(request.turn) {
  transfer_.mayCreate = IsCreating(request.flags);
  transfer_.canRead = request.access & file_access::kReadData;
  if (request.flags & open_flag::kTextMode) position_ = 0;
}

// ---- Data. ----

void RemoteSftpFileHandle::Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                                Completion<size_t> done) {
  if (!transfer_.canRead || file_->IsClosed()) return done(Status(EBADF), {});
  reads_->Read(buffer, position_.value_or(offset),
               [this, self = Self::Retain(this), counting, done = std::move(done)](
                   Status status, std::optional<size_t> count) {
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

void RemoteSftpFileHandle::Write(SSH2::SSHPacket::Bytes data, IUnknown*, uint64_t offset,
                                 StatusCompletion done) {
  if (!canWrite_ || file_->IsClosed()) {
    transfer_.KeepLoss(EBADF);
    return done(Status(EBADF));
  }
  if (position_) offset = std::exchange(*position_, *position_ + data.size());
  hasWritten_ = true;
  ReadAhead::OnChange(*traffic_, offset, offset + data.size());
  writes_->Write(data, offset, std::move(done));
  if (!tryPath_.IsEmpty()) NoteWritten();
}

void RemoteSftpFileHandle::Confirm(StatusCompletion done) {
  writes_->Confirm([self = Self::Retain(this), done = std::move(done)](const Status& status) {
    self->transfer_.KeepLoss(status.GetId());
    done(status);
  });
}

// ---- Attributes. ----

void RemoteSftpFileHandle::Stat(uint32_t attributes, AttribCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF), {});
  traffic_->Flush();
  file_->GetChannel().FStat(*file_, attributes,
                            ToStatSink(Later(std::move(done)), owner_->GetAttributeVersion()));
}

void RemoteSftpFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes,
                                           StatusCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF));
  if (!MayChangeAttributes()) return done(Status(EACCES));
  if (turn_ && turn_->IsReplaced()) return done(Status(msg::UploadReplaced));
  traffic_->Flush();
  if (attributes.Has(SSH2::sftp_attr::kSize)) ReadAhead::OnChange(*traffic_, attributes.size);
  file_->GetChannel().FSetStat(*file_, attributes, ToStatusSink(Later(std::move(done))));
}

// ---- The end. ----

Status RemoteSftpFileHandle::Close(uint32_t reason) {
  if (file_->IsClosed()) return Status(EBADF);
  const auto self = Self::Retain(this);
  reads_->Close();
  Status status = CloseOnServer();
  if (status && turn_ && turn_->IsReplaced()) status = Status(msg::UploadReplaced);
  transfer_.bytesReceived = writes_->GetBytesConfirmed();
  transfer_.mayCreate |= hasWritten_;  // an upload, even if none of it arrived
  transfer_.KeepLoss(status.GetId());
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
  SSH2::SftpChannel& channel = file_->GetChannel();
  SSH2::SftpAttrib found(written_->version);
  const Status status = WaitFor(found, [&](auto done) {
    channel.LStat(tryPath_, kIdentifying, ToStatSink(std::move(done), written_->version));
  });
  if (!status || found.size != written_->size || found.modifyTime != written_->modifyTime) return;
  (void)WaitFor([&](auto done) { channel.Remove(tryPath_, ToStatusSink(std::move(done))); });
}

Status RemoteSftpFileHandle::CloseOnServer() {
  // Megabytes may still be on a slow line. A server that falls silent loses its connection.
  constexpr std::chrono::hours kLongestWait{1};
  traffic_->Flush();
  SSH2::SftpChannel& channel = file_->GetChannel();
  const bool isLost = channel.IsClosed();
  CompletionWaiter closing(kLongestWait), writing(kLongestWait);
  channel.CloseHandle(*file_, ToStatusSink(closing.GetCompletion()));
  writes_->Confirm(writing.GetCompletion());
  const Status closed = closing.Wait(), written = writing.Wait();
  if (!written) return written;
  // Only the answer to the close says that the server keeps what it was sent.
  return isLost && canWrite_ ? Status(msg::SftpChannelClosed) : closed;
}

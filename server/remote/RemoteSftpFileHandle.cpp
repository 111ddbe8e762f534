#include "server/remote/RemoteSftpFileHandle.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/client/SftpClientMessages.h"

// Over a slow connection, megabytes may still be on their way. If the server stops answering,
// SftpVirtualRootConnection closes the connection long before.
static constexpr std::chrono::hours kLongestFlush{1};

// The log keeps only the identifier of a failure. SftpServerFailure says nothing without the text
// that the server has sent.
uint32_t RemoteSftpFileHandle::ToLossError(const Status& status) const {
  return status.GetId() == msg::SftpServerFailure ? EIO : status.GetId();
}

// The server may allow more on the open file than was requested, and than the root's rights allow.
// So this handle checks each read and write itself.
RemoteSftpFileHandle::RemoteSftpFileHandle(VirtualFileSystem& owner, SSH2::SftpHandlePointer file,
                                           const OpenRequest& request, uint64_t size,
                                           RemoteTrafficPointer traffic)
    : IFileHandle(owner),
      file_(std::move(file)),
      traffic_(std::move(traffic)),
      reads_(std::make_shared<ReadAhead>(file_, traffic_, size)),
      writes_(std::make_shared<WriteBehind>(file_, traffic_)),
      canWrite_(IsWriting(request.access)),
      isFtpAppend_(IsOnlyAppending(request.access) &&
                   owner.GetProtocol() != VirtualFileSystem::Protocol::Sftp) {
  transfer_.isUpload = IsCreating(request.flags) || IsEmptying(request.flags);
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
                 // After a failed write, the server's file lacks data that the client has written.
                 if (!writes_->GetOutcome()) {
                   status = writes_->GetOutcome();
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

void RemoteSftpFileHandle::WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset,
                                     StatusCompletion done) {
  if (!canWrite_ || file_->IsClosed()) return done(Status(EBADF));
  if (position_) offset = std::exchange(*position_, *position_ + data.size());
  hasWritten_ = transfer_.isUpload = true;
  ReadAhead::OnChange(*traffic_, offset, offset + data.size());
  if (isFtpAppend_) {
    return Append(std::make_shared<std::vector<uint8_t>>(data.begin(), data.end()), 0, offset,
                  std::move(done));
  }
  writes_->Write(data, offset, std::move(done));
}

// Sends each piece only after the answer to the one before: the server would append it even if it
// had refused the one before, and the file would lack a part in the middle.
void RemoteSftpFileHandle::Append(std::shared_ptr<std::vector<uint8_t>> data, size_t from,
                                  uint64_t offset, StatusCompletion done) {
  const auto rest = SSH2::SSHPacket::Bytes(*data).subspan(from);
  const auto size = std::min<size_t>(rest.size(), file_->GetChannel().GetServerWriteLimit());
  writes_->WriteAsOneRequest(rest.first(size), offset);
  Confirm([=, self = Self::Retain(this)](const Status& status) {
    if (!status || size == rest.size()) return done(status);
    self->Append(data, from + size, offset + size, done);
  });
}

void RemoteSftpFileHandle::Confirm(StatusCompletion done) {
  writes_->Confirm([self = Self::Retain(this), done = std::move(done)](const Status& status) {
    self->transfer_.KeepLossError(self->ToLossError(status));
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

void RemoteSftpFileHandle::Stat(uint32_t attributes, AttribCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF), {});
  traffic_->Flush();
  file_->GetChannel().FStat(*file_, attributes,
                            ToStatSink(Later(std::move(done)), owner_->GetAttributeVersion()));
}

void RemoteSftpFileHandle::ApplyAttributes(const SSH2::SftpAttrib& attributes,
                                           StatusCompletion done) {
  const bool mayBeFolder = !canWrite_;  // some servers open a folder like a file that is read
  if (!mayBeFolder || !attributes.SetsAccess() ||
      owner_->MayChangeFolderAccess(/*areLocal=*/false)) {
    return SendAttributes(attributes, std::move(done));
  }
  Stat(SSH2::sftp_attr::kPermissions,
       [self = Self::Retain(this), attributes, done = std::move(done)](const Status& known,
                                                                       const auto& found) {
         const bool isFile = known && found->type == SSH2::SftpFileType::Regular;
         if (isFile) return self->SendAttributes(attributes, done);
         done(known ? Status(EACCES) : known);
       });
}

void RemoteSftpFileHandle::SendAttributes(const SSH2::SftpAttrib& attributes,
                                          StatusCompletion done) {
  if (file_->IsClosed()) return done(Status(EBADF));
  traffic_->Flush();
  if (attributes.Has(SSH2::sftp_attr::kSize)) {
    // After a failed write, setting the size could make an incomplete file look whole.
    const Status& written = writes_->GetOutcome();
    if (!written && attributes.size > 0) return done(written);
    ReadAhead::OnChange(*traffic_, attributes.size);
    done = [writes = writes_, size = attributes.size,
            done = std::move(done)](const Status& resized) {
      if (resized) writes->OnResized(size);
      done(resized);
    };
  }
  SSH2::SftpAttrib wanted = attributes;
  wanted.permissions &= ~kSetIdBits;
  file_->GetChannel().FSetStat(*file_, wanted, ToStatusSink(Later(std::move(done))));
}

// ---- The end. ----

Status RemoteSftpFileHandle::Close(uint32_t reason) {
  if (file_->IsClosed()) return Status(EBADF);
  const auto self = Self::Retain(this);
  reads_->Close();
  Status status = CloseOnServer();
  if (status && writes_->HasGapWithinData()) status = Status(transfer_.lossError);
  transfer_.bytesReceived = writes_->GetBytesConfirmed();
  transfer_.KeepLossError(ToLossError(status));
  ReportTransfer(transfer_, reason);
  return status;
}

Status RemoteSftpFileHandle::CloseOnServer() {
  traffic_->Flush();
  SSH2::SftpChannel& channel = file_->GetChannel();
  const bool isLost = channel.IsClosed();
  CompletionWaiter closing(kLongestFlush), writing(kLongestFlush);
  channel.CloseHandle(*file_, ToStatusSink(closing.GetCompletion()));
  writes_->Confirm(writing.GetCompletion());
  const Status closed = closing.Wait(), written = writing.Wait();
  if (!written) return written;
  // Without the server's answer to the close, the client can't rely on the file.
  return isLost && canWrite_ ? Status(msg::SftpChannelClosed) : closed;
}

/*
 * Holds what open files and directories share: a gate for attribute changes, work done in the
 * opener's identity, and the account of a transfer at its end. ReportTransfer reads the counters
 * and errors kept in FileTransfer, logs them first, then lists the file and fires triggers. One
 * flag cuts this short before the log line, another right after it. IFileHandle::Write feeds the
 * same record, so a loss noticed midway still decides the outcome at close.
 */
#include "server/vfs/FileSystemHandle.h"

#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "config/ServerConfig.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/actions/TriggerSubstitutions.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

FileSystemHandle::FileSystemHandle(VirtualFileSystem& owner)
    : owner_(VUnknownPointer<VirtualFileSystem>::Retain(&owner)) {}

// Defined here because the header only forward-declares VirtualFileSystem, and releasing owner_
// needs the whole type.
FileSystemHandle::~FileSystemHandle() = default;

void FileSystemHandle::SetStat(SSH2::SftpAttrib attributes, StatusCompletion done) {
  if (!mayChangeAttributes_) return done(Status(EACCES));
  owner_->DropClientTimestamps(attributes);
  ApplyAttributes(attributes, std::move(done));
}

void FileSystemHandle::RememberOpener() {
  user_ = GetImpersonatedUser();
}

void FileSystemHandle::RunAsOpener(const std::function<void()>& work) const {
  if (user_) {
    RunAsUser(*user_, work);
  } else {
    // No switch happens here, so the work runs in whatever identity is in force at the call.
    work();
  }
}

static VReportMessageParams MakeTransferMessage(const FileTransfer& transfer,
                                                const IClientSession& session, const VString& path,
                                                uint32_t reason) {
  const bool isUpload = transfer.isUpload, isDownload = transfer.IsDownload();
  // A file open for both reading and writing is an upload alone until bytes have been sent from
  // it.
  const uint32_t id = isUpload && isDownload ? msg::FileUploadedAndDownloaded
                      : isUpload             ? msg::FileUploaded
                      : isDownload           ? msg::FileDownloaded
                                             : msg::FileAttributesAccessed;
  VReportMessageParams message =
      MakeSessionMessage(session, id, session.GetUser()->GetDisplayName(), PathToText(path));
  if (isUpload) message.AddFormattedInsert(L"%1!I64u!", transfer.bytesReceived);
  if (isDownload) message.AddFormattedInsert(L"%1!I64u!", transfer.bytesSent);
  const uint32_t error = transfer.GetLoggedError(reason);
  if (error == 0) return message;
  // A reason that is no errno only says that the transfer broke off.
  constexpr uint32_t kFirstMessage = 0x10000;  // smaller identifiers are errnos
  // An error that differs from the reason came from an operation on the file. With reason 0 and a
  // write lost to ENOSPC (28), the log names error 28. With reason 0x20000 and no error of its
  // own, the transfer is merely called incomplete.
  const bool isExplained = error != reason || error < kFirstMessage;
  VReportMessageParams broken(isExplained ? msg::TransferFailed : msg::TransferIncomplete);
  // The finished message becomes an insert of the new one, so a failure still shows user, path and
  // byte counts.
  broken.With(message.GetSingleLineTextTrimmed());
  if (isExplained) broken.AddMessageInsert(error);
  return broken;
}

static bool HasTrigger(const std::shared_ptr<const KovelConfig>& config, TriggerEvent event) {
  return config && !config->GetTriggers(event).empty();
}

// Only the triggers at the end of a session list the files. For a web session, they may come from
// the daemon's configuration instead of the session's.
static bool AreTransfersListed(const IClientSession& session) {
  return HasTrigger(session.GetConfig(), TriggerEvent::Logout) ||
         HasTrigger(GetServerConfig(), TriggerEvent::Logout);
}

bool FileSystemHandle::NeedsCurrentPath() const {
  const IClientSession& session = owner_->GetSession();
  // The two failure events aren't asked about: a session with triggers for those alone gets false.
  return HasTrigger(session.GetConfig(), TriggerEvent::Upload) ||
         HasTrigger(session.GetConfig(), TriggerEvent::Download) || AreTransfersListed(session);
}

void FileSystemHandle::ReportTransfer(const FileTransfer& transfer, uint32_t reason) const {
  if (suppressesReport_) return;
  IClientSession& session = owner_->GetSession();
  VLogEvent event =
      owner_->MakeLogEvent(topic::kFiles, realPath_, transfer.bytesReceived, transfer.bytesSent);
  event.SetReportMessage(MakeTransferMessage(transfer, session, realPath_, reason));
  PostLogEvent(event);
  // This leaves before the listing too, so triggers at logout won't name the file either.
  if (suppressesTriggers_) return;

  const bool isListed = AreTransfersListed(session);
  const bool firesOnError = session.GetConfig()->FireFileTriggersOnError;
  const auto fire = [&](TriggerEvent which, uint32_t error) {
    TriggerSubstitutions substitutions;
    substitutions.SetBytes(transfer.bytesReceived + transfer.bytesSent);
    // A client that stops reading early and closes normally has error 0, so only this flag tells
    // its download from a complete one.
    substitutions.SetEndOfFile(transfer.reachedEnd);
    owner_->RunFileEventTriggers({.event = which,
                                  .path = realPath_,
                                  .bytesReceived = transfer.bytesReceived,
                                  .bytesSent = transfer.bytesSent,
                                  .error = error},
                                 substitutions);
  };
  if (transfer.isUpload) {
    const uint32_t error = transfer.GetUploadError(reason);
    if (isListed) session.GetTransferredFiles().AddUploaded(realPath_, error == 0);
    // With FireFileTriggersOnError, a failed upload fires twice: first Upload with the error, then
    // UploadFailed.
    if (error == 0 || firesOnError) fire(TriggerEvent::Upload, error);
    if (error != 0) fire(TriggerEvent::UploadFailed, error);
  }
  if (transfer.IsDownload()) {
    // Judged apart from the upload: if the file was read to its end and a write then failed, the
    // download gets 0 and the upload its loss error.
    const uint32_t error = transfer.GetDownloadError(reason);
    if (isListed) session.GetTransferredFiles().AddDownloaded(realPath_, error == 0);
    if (error == 0 || firesOnError) fire(TriggerEvent::Download, error);
    if (error != 0) fire(TriggerEvent::DownloadFailed, error);
  }
}

// Remembers a failed write: without its data the upload has failed, even if all later writes
// succeed.
void IFileHandle::Write(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) {
  WriteData(data, offset,
            [this, self = VUnknownPointer<IFileHandle>::Retain(this),
             done = std::move(done)](const Status& status) {
              // Recorded before done runs, since done may lead to the close that reports it. A
              // later success passes 0 and leaves the first error in place.
              transfer_.KeepLossError(ToLossError(status));
              done(status);
            });
}

void IFileHandle::Hash(const char*, uint64_t, uint64_t, Completion<std::vector<uint8_t>> done) {
  done(Status(msg::CallNotImplemented), std::nullopt);
}

void IDirectoryHandle::WatchChanges(const WatchRequest&, StatusCompletion done) {
  done(Status(msg::CallNotImplemented));
}

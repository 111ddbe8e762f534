// Requests that name files by their paths.

#include <cerrno>

#include "config/ServerConfig.h"
#include "server/tervoxd/sftp/SftpPause.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/tervoxd/sftp/SftpStatus.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FolderWait.h"
#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/SystemPath.h"
#include "ssh/sftp/SftpNames.h"

using namespace SSH2;

// ---- Attributes. ----

// Up to version 3, requests don't name the attributes that the client wants.
uint32_t SftpSubsystem::ReadWantedAttributes(SSHPacket& request) const {
  // These stand for clients up to version 3. For later versions the request's own mask replaces
  // them.
  uint32_t attributes = sftp_attr::kSize | sftp_attr::kAccessTime | sftp_attr::kModifyTime;
  if (version_ > 3) request.GetUInt32(&attributes);
  return attributes;
}

// Builds the completion that AnswerStat, AnswerLStat and AnswerFStat share. It sends the
// attributes or logs and sends the failure. The path is captured by value, so the caller's string
// need not outlive the call.
AttribCompletion SftpSubsystem::MakeStatAnswer(uint32_t id, const VString& path) {
  return [=, this, pause = Pause(*this)](const Status& status, const auto& attributes) {
    if (status) return SendAttributes(id, *attributes);
    // Most clients only ask whether a file exists.
    const bool isMissing =
        GetSftpStatusCode(status.GetId(), requestVersion_) == SSH_FX_NO_SUCH_FILE;
    // A missing file is logged as a debug message, so that such questions don't fill the log of
    // file operations.
    LogReport(isMissing ? topic::kDebug : topic::kFiles,
              MakeMessage(msg::SftpNotExamined, path, GetUserName(), status));
    SendStatus(id, status);
  };
}

void SftpSubsystem::AnswerStat(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  const uint32_t attributes = ReadWantedAttributes(request);
  files_->Stat(path, attributes, MakeStatAnswer(id, path));
}

// Differs from AnswerStat in that a link at the end of the path is examined itself and not
// followed.
void SftpSubsystem::AnswerLStat(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  const uint32_t attributes = ReadWantedAttributes(request);
  files_->LStat(path, attributes, MakeStatAnswer(id, path));
}

// Builds the completion for SETSTAT and FSETSTAT. The attributes given here are just for the log
// and may differ from those that are set: AnswerFSetStat leaves out the size after an upload.
StatusCompletion SftpSubsystem::MakeChangeAnswer(uint32_t id, const VString& path,
                                                 const SftpAttrib& attributes) {
  return [=, this, pause = Pause(*this)](const Status& status) {
    if (status) {
      LogChanges(attributes, path);
    } else {
      Log(msg::SftpNotChanged, path, status);
    }
    SendStatus(id, status);
  };
}

// Writes one record for each kind of change. Owner and group come as names from newer clients and
// as numbers from those of version 3, and empty names give no record.
void SftpSubsystem::LogChanges(const SftpAttrib& attributes, const VString& path) const {
  if (attributes.Has(sftp_attr::kSize)) {
    Log(msg::SftpSizeChanged, GetUserName(), path, std::to_string(attributes.size));
  }
  VUnicodeString owner, group;
  if (attributes.Has(sftp_attr::kOwnerGroup)) {
    owner = attributes.owner, group = attributes.group;
  } else if (attributes.Has(sftp_attr::kUidGid)) {
    // Clients always send owner and group together, but only root can change the owner.
    if (user_->GetUid() == 0) owner = SftpLocalName(SftpNameFromId(attributes.uid, false));
    group = SftpLocalName(SftpNameFromId(attributes.gid, true));
  }
  if (!owner.IsEmpty()) Log(msg::SftpOwnerChanged, GetUserName(), path, owner);
  if (!group.IsEmpty()) Log(msg::SftpGroupChanged, GetUserName(), path, group);
  if (!attributes.Has(sftp_attr::kPermissions)) return;
  char mode[8];
  // The mask leaves at most four octal digits, so the buffer of 8 is large enough: 0644 becomes
  // "644" and 04755 becomes "4755".
  snprintf(mode, sizeof mode, "%03o", attributes.permissions & 07777);
  Log(msg::SftpPermissionsChanged, GetUserName(), path, mode);
}

void SftpSubsystem::AnswerSetStat(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  if (RefuseIfDenied(id, sftp_command::kSetStat, path)) return;
  SftpAttrib attributes(version_);
  // ReadAttributes gets the id and has answered the client when it fails, so this path only logs.
  if (const Status read = ReadAttributes(id, request, attributes); !read) {
    return Log(msg::SftpNotChanged, path, read);
  }
  // Clients of versions 3 and 4 don't look at the list of supported attributes. For them,
  // attributes that can't be set are ignored.
  if (version_ >= 5 && attributes.flags & ~kAcceptedAttributes) {
    return SendStatus(id, Status(EOPNOTSUPP));
  }
  // Uploads are logged with the file's real path. With the same path here, one search of the log
  // finds both.
  const bool isLogged = attributes.SetsAccess() || attributes.Has(sftp_attr::kSize);
  VirtualFileSystem::RealPath at;
  // The lookup is skipped when no change to be logged is asked for. If the path can't be resolved,
  // the log shows it as the client sent it.
  const bool isFound = isLogged && files_->VirtualToRealPath(path, at);
  const VString shown = isFound ? files_->DescribePlace(at) : path;
  files_->SetStat(path, attributes, MakeChangeAnswer(id, shown, attributes));
}

// ---- Names. ----

void SftpSubsystem::AnswerRemove(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  if (RefuseIfDenied(id, sftp_command::kRemove, path)) return;
  files_->DeleteFile(
      path, [=, this, pause = Pause(*this)](const Status& status, const std::wstring& reason) {
        // The reason is a text that can come along with a failure. It selects the record that has
        // room for it, so one failure gives one record.
        if (!status && reason.empty()) Log(msg::SftpFileNotDeleted, path, status);
        if (!status && !reason.empty()) Log(msg::SftpFileNotDeletedFor, path, reason, status);
        SendStatus(id, status);
      });
}

void SftpSubsystem::AnswerMakeDirectory(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  // Captures the path by value, since the completions below copy this function and run it later.
  const auto log = [this, path](const Status& status) {
    if (!status) Log(msg::SftpDirectoryNotCreated, GetUserName(), path, status);
  };
  SftpAttrib attributes(version_);
  if (const Status read = ReadAttributes(id, request, attributes); !read) return log(read);
  // The wait for the parent folder can take a while, so the reply is deferred before it starts.
  // EndDeferral must follow on the path through the completion, or the deferral would stay open.
  packets_->DeferReply();
  // The reference in self keeps the subsystem alive while it waits, as this completion holds no
  // Pause until the folder is there.
  AwaitParentFolder(*files_, path, [=, this, self = VUnknownPointer<SftpSubsystem>::Retain(this)] {
    files_->CreateDirectory(path, attributes,
                            [=, this, pause = Pause(*this)](const Status& status) {
                              log(status);
                              SendStatus(id, status);
                            });
    packets_->EndDeferral();
  });
}

void SftpSubsystem::AnswerRemoveDirectory(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  if (RefuseIfDenied(id, sftp_command::kRmdir, path)) return;
  files_->DeleteDirectory(path, [=, this, pause = Pause(*this)](const Status& status) {
    if (!status) Log(msg::SftpDirectoryNotDeleted, path, status);
    SendStatus(id, status);
  });
}

void SftpSubsystem::AnswerRename(uint32_t id, SSHPacket& request) {
  Rename(id, request, 0, "");
}

// Replaces an existing target in one step, as POSIX rename does, where AnswerRename passes no
// flags of its own.
void SftpSubsystem::AnswerPosixRename(uint32_t id, SSHPacket& request) {
  Rename(id, request, rename_flag::kOverwrite | rename_flag::kAtomic, "(posix-rename@openssh.com)");
}

void SftpSubsystem::Rename(uint32_t id, SSHPacket& request, uint32_t flags, const char* logSuffix) {
  VString from, to;
  ReadPath(request, from);
  ReadPath(request, to);
  // The extension posix-rename has no field for flags, but some clients send them.
  const bool isExtension = flags != 0;
  // From version 5 on, a plain RENAME has a flags field, while the extension has one just if bytes
  // are left. Below version 5 the flags of the caller stay: 0 for RENAME, overwrite and atomic for
  // the extension.
  if (version_ >= 5 && (!isExtension || request.GetRemaining() > 0)) request.GetUInt32(&flags);
  Trace(msg::RenameRequested, from, to, logSuffix);
  if (RefuseIfDenied(id, sftp_command::kRename, from)) return;
  files_->Rename(from, to, flags, [=, this, pause = Pause(*this)](const Status& status) {
    if (!status) Log(msg::SftpNotRenamed, from, to, status, logSuffix);
    SendStatus(id, status);
  });
}

// ---- Links. ----

// The attributes of a file that wasn't looked up.
static SftpAttrib MakeUnknownAttributes(uint32_t version) {
  SftpAttrib attributes(version);
  attributes.type = SftpFileType::Unknown;
  return attributes;
}

void SftpSubsystem::AnswerReadLink(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  files_->ReadLink(path, [=, this, pause = Pause(*this)](const Status& status, const auto& target) {
    // Only the target's name is known here. The reply has a place for attributes, which is filled
    // with ones of unknown type.
    if (status) return SendName(id, *target, MakeUnknownAttributes(version_));
    Log(msg::SftpLinkNotRead, path, status);
    SendStatus(id, status);
  });
}

void SftpSubsystem::AnswerSymlink(uint32_t id, SSHPacket& request) {
  VString link, target;
  // The drafts put the link first, but OpenSSH is known to send the target first. The flag tells
  // which order this client uses, and the two reads must swap together.
  ReadPath(request, sendsLinkFirst_ ? link : target);
  ReadPath(request, sendsLinkFirst_ ? target : link);
  CreateLink(id, link, target, /*symbolic=*/true);
}

void SftpSubsystem::AnswerLink(uint32_t id, SSHPacket& request) {
  VString link, target;
  bool symbolic;
  // This request has a fixed order, link first, so sendsLinkFirst_ plays no part.
  ReadPath(request, link);
  ReadPath(request, target);
  request.GetBoolean(&symbolic);
  CreateLink(id, link, target, symbolic);
}

// Clients of version 3, such as sshfs, have no LINK and create hard links with this extension.
void SftpSubsystem::AnswerHardLink(uint32_t id, SSHPacket& request) {
  VString link, target;
  // Here the existing file comes first and the new name second, the reverse of AnswerLink.
  ReadPath(request, target);
  ReadPath(request, link);
  CreateLink(id, link, target, /*symbolic=*/false);
}

void SftpSubsystem::CreateLink(uint32_t id, const VString& link, const VString& target,
                               bool symbolic) {
  // The right to create is checked for the new name, not for the target.
  if (RefuseIfDenied(id, sftp_command::kLink, link)) return;
  files_->CreateLink(link, target, symbolic, [=, this, pause = Pause(*this)](const Status& status) {
    if (!status) Log(msg::SftpNotLinked, link, target, status);
    SendStatus(id, status);
  });
}

// ---- Where a path leads. ----

// The path may come in several parts. Each is relative to where the one before it has led.
void SftpSubsystem::AnswerRealpath(uint32_t id, SSHPacket& request) {
  enum Check : uint8_t { kNone = 1, kIfItExists = 2, kAlways = 3 };
  // Stays in force if the request has no check byte. Up to version 5 the path is resolved if it
  // exists, in version 6 it is only composed.
  uint8_t check = version_ <= 5 ? kIfItExists : kNone;
  VString path, part;
  (void)files_->GetDefaultDirectory(path);  // without one, relative paths fail
  ReadPath(request, part);
  // The fields after the first path are optional. Without this scope, a request that ends early
  // would raise an error instead of ending the loop below.
  const SSHPacketNoThrowScope noThrow(request);
  request.GetByte(&check);

  SftpAttrib attributes = MakeUnknownAttributes(version_);
  do {
    // Joins part to path and leaves the result in part. If path is "/home/a" and the parts are "x"
    // and "y", the result is "/home/a/x/y", unless "x" leads elsewhere: if it is resolved to
    // "/data", the result is "/data/y".
    const Status composed = files_->ComposeClientPath(part, path);
    if (!composed) return SendStatus(id, composed);
    path = part;
    if (check != kNone) {
      CompletionWaiter waiter;
      std::optional<VirtualFileSystem::CanonicalPath> canonical;
      files_->FindCanonicalPath(path, waiter.GetCompletion(canonical));
      const Status status = waiter.Wait();
      // With kIfItExists, a failed lookup keeps the composed path and unknown attributes. Values
      // of the check byte other than 1 and 3 are handled in the same way.
      if (!status && check == kAlways) return SendStatus(id, status);
      const bool isKnown = status && canonical->attributes;
      // Set anew for each part, so the reply describes the last part and not one before it.
      attributes = isKnown ? *canonical->attributes : MakeUnknownAttributes(version_);
      if (status) path = canonical->path;
    }
  } while (ReadPath(request, part));
  SendName(id, path, attributes);
}

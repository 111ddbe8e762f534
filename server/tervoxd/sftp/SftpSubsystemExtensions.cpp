// Extensions of the protocol: volumes, homes, copies and temporary folders.

#include <cerrno>

#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/FormatText.h"
#include "server/tervoxd/sftp/SftpPause.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FileCalls.h"
#include "ssh/sftp/SftpNames.h"

using namespace SSH2;

// ---- Volumes. ----

void SftpSubsystem::AnswerSpaceAvailable(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  files_->GetSpaceAvailable(
      path, [=, this, pause = Pause(*this)](const Status& status, auto space) {
        if (!status) return SendStatus(id, status);
        const uint64_t unit = std::max<uint64_t>(space->fragmentSize, 1);
        const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
        // The size and the free space, of the volume and then for this user.
        for (const uint64_t blocks :
             {space->blocks, space->freeBlocks, space->blocks, space->availableBlocks}) {
          reply->PutUInt64(blocks * unit);
        }
        reply->PutUInt32(static_cast<uint32_t>(space->fragmentSize));
        Send(reply);
      });
}

void SftpSubsystem::AnswerStatvfs(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  files_->GetSpaceAvailable(path, [=, this, pause = Pause(*this)](const Status& status,
                                                                  auto space) {
    if (!status) return SendStatus(id, status);
    const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
    for (const uint64_t value :
         {std::max<uint64_t>(space->blockSize, 1), std::max<uint64_t>(space->fragmentSize, 1),
          space->blocks, space->freeBlocks, space->availableBlocks, space->files, space->freeFiles,
          space->availableFiles, space->fileSystemId, space->flags, space->maximumNameLength}) {
      reply->PutUInt64(value);
    }
    Send(reply);
  });
}

// Without these limits OpenSSH's client asks for 32 KiB at a time, which makes it slower.
void SftpSubsystem::AnswerLimits(uint32_t id, SSHPacket&) {
  constexpr uint64_t kUsualRead = 32 * 1024, kReadsAhead = 64, kRoomForHead = 1024;
  // All answers that the client asks for ahead must fit into the send queue.
  const uint64_t fitting = GetServerConfig()->SFTPSendQueueByteLimit / kReadsAhead;
  const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
  reply->PutUInt64(kOfferedLength + kRoomForHead);  // a packet
  reply->PutUInt64(fitting > kOfferedLength ? kOfferedLength : kUsualRead);
  reply->PutUInt64(kOfferedLength);  // a write
  reply->PutUInt64(0);               // open handles: no number is promised
  Send(reply);
}

// OpenSSH's client asks for the names of users and groups, and then writes the lines of `ls -l`
// itself, in the form that scripts know.
void SftpSubsystem::AnswerAccountNames(uint32_t id, SSHPacket& request) {
  const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
  for (const bool isGroup : {false, true}) {
    SSHPacket ids, names;
    request.GetSubPacket(ids);
    while (ids.GetRemaining() > 0) {
      uint32_t number;
      ids.GetUInt32(&number);
      names.PutUTF8String(SftpShownName(number, isGroup).c_str());
    }
    reply->PutPacket(names);
  }
  Send(reply);
}

void SftpSubsystem::AnswerVolumeInformation(uint32_t id, SSHPacket& request) {
  VString path;  // stays empty if the client asks for all volumes
  const SSHPacketNoThrowScope noThrow(request);
  ReadPath(request, path);
  files_->GetVolumeInformation(path, [=, this, pause = Pause(*this)](const Status& status,
                                                                     const auto& volumes) {
    if (!status) {
      Log(msg::SftpVolumesNotFound, path.IsEmpty() ? VString("*") : path, status);
      return SendStatus(id, status);
    }
    const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
    for (const auto& volume : *volumes) {
      for (const auto* text : {&volume.device, &volume.label, &volume.directory, &volume.type}) {
        reply->PutUTF8String(text->c_str());
      }
      for (const uint32_t number :
           {volume.serial, volume.maxNameLength, volume.kind, volume.flags}) {
        reply->PutUInt32(number);
      }
      reply->PutBoolean(volume.isQueried);
    }
    Send(reply);
  });
}

// ---- Homes. ----

Status SftpSubsystem::FindHome(const VUnicodeString& user, VString& path) {
  if (user.IsEmpty()) {
    (void)files_->GetDefaultDirectory(path);
    return {};
  }
  if (!files_->IsUnrestricted()) return Status(ENOENT);  // whether or not there is such a user
  VUnicodeString home;
  if (!VGetUserHomeDirectory(user.c_str(), home)) return Status(msg::SftpNoSuchUser);
  path = VUnicodeToUTF8(home);
  SftpAttrib attributes(version_);
  return file_calls::ResolveSystemDirectory(*files_, path, attributes);
}

void SftpSubsystem::AnswerHomeDirectory(uint32_t id, SSHPacket& request) {
  VUnicodeString user;
  request.GetUTF8String(user, /*sanitize=*/false);
  VString path;
  if (const Status found = FindHome(user, path); !found) return SendStatus(id, found);
  SendNameOfDirectory(id, path, SftpAttrib(version_));
}

// Sends the path with the directory's attributes, or with `fallback` if they can't be found out.
void SftpSubsystem::SendNameOfDirectory(uint32_t id, const VString& path,
                                        const SftpAttrib& fallback) {
  files_->Stat(path, sftp_attr::kAccessTime | sftp_attr::kModifyTime,
               [=, this, pause = Pause(*this)](const Status&, const auto& attributes) {
                 SendName(id, path, attributes.value_or(fallback));
               });
}

// ---- Copies. ----

void SftpSubsystem::AnswerCopyFile(uint32_t id, SSHPacket& request) {
  VString from, to;
  bool overwrites;
  ReadPath(request, from);
  ReadPath(request, to);
  request.GetBoolean(&overwrites);
  SftpAttrib attributes(version_);
  // The draft has no further fields, but some clients send attributes for the copy.
  if (request.GetRemaining() > 0 && !ReadAttributes(id, request, attributes)) return;
  if (attributes.flags != 0 && RefuseIfDenied(id, sftp_command::kSetStat, to)) return;
  files_->CopyFile(from, to, overwrites, std::move(attributes),
                   [=, this, pause = Pause(*this)](const Status& status) {
                     if (!status) Log(msg::SftpNotCopied, from, to, status);
                     SendStatus(id, status);
                   });
}

// ---- Temporary folders. ----

Status SftpSubsystem::FindTempFolder(VString& path, SftpAttrib& attributes) {
  path = "/tmp";
  return file_calls::ResolveSystemDirectory(*files_, path, attributes);
}

void SftpSubsystem::AnswerGetTempFolder(uint32_t id, SSHPacket&) {
  VString path;
  SftpAttrib attributes(version_);
  const Status found = FindTempFolder(path, attributes);
  if (!found) return SendStatus(id, found);
  SendName(id, path, attributes);
}

void SftpSubsystem::AnswerMakeTempFolder(uint32_t id, SSHPacket& request) {
  VString folder;
  SftpAttrib attributes(version_);
  if (const Status found = FindTempFolder(folder, attributes); !found) return SendStatus(id, found);
  attributes = SftpAttrib(version_);
  if (!ReadAttributes(id, request, attributes)) return;

  const VString user = VUnicodeToUTF8(user_->GetUserName());
  for (uint32_t number = 0; number < UINT32_MAX; ++number) {
    const VString path(VFormatText(0, "%1!s!/Tervox_%2!s!_%3!08x!", folder, user, number));
    CompletionWaiter waiter;
    files_->CreateDirectory(path, attributes, waiter.GetCompletion());
    const Status status = waiter.Wait();
    if (status) return SendNameOfDirectory(id, path, attributes);
    if (status.GetId() != EEXIST) return SendStatus(id, status);
  }
  SendStatus(id, Status(msg::SftpNoUniqueName));
}

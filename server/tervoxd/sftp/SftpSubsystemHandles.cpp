// Open files and directories, and what is done with them.

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ServerConfig.h"
#include "server/tervoxd/sftp/OpenFlags.h"
#include "server/tervoxd/sftp/SftpPause.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/ListingLine.h"
#include "server/vfs/SftpTextFileHandle.h"
#include "server/vfs/SystemPath.h"

using namespace SSH2;

// ---- Handles. ----

void SftpSubsystem::AddHandle(uint32_t id, HandlePointer handle) {
  // Handle numbers are indexes into handles_. The first slot that AnswerClose has emptied is used
  // again before the vector grows: with the slots {A, null, B} the new handle gets 1, with {A, B}
  // it gets 2.
  const auto place = std::ranges::find(handles_, nullptr, &HandlePointer::Get);
  const auto number = static_cast<uint32_t>(place - handles_.begin());
  // The new slot is the last one, so the number worked out above already fits. The iterator isn't
  // used after this, as growing the vector can invalidate it.
  if (place == handles_.end()) handles_.emplace_back();
  handles_[number] = std::move(handle);

  const SSHPacketPointer reply = MakeReply(SSH_FXP_HANDLE, id);
  // The protocol sends a handle as a string: here a length of 4 and then the number itself.
  // ReadHandle expects the same form back.
  reply->PutUInt32(sizeof number);
  reply->PutUInt32(number);
  Send(reply);
}

// The number by which the log names the kind of handle that a request needs; 1 stands for any.
template <class Kind>
static constexpr uint32_t kKindInLog = 1;
template <>
constexpr uint32_t kKindInLog<IFileHandle> = 2;
template <>
constexpr uint32_t kKindInLog<IDirectoryHandle> = 3;
template <>
constexpr uint32_t kKindInLog<SftpTextFileHandle> = 4;

// Gives the open object that the request's handle string names, if it is of the wanted kind.
// Otherwise the refusal is logged and sent from here, so callers just return on null and must not
// answer again. The result holds its own reference, so it outlasts a close of the slot.
template <class Kind>
VUnknownPointer<Kind> SftpSubsystem::ReadHandle(uint32_t id, SSHPacket& request) {
  uint32_t length, number;
  request.GetUInt32(&length);
  request.GetUInt32(&number);
  // The number comes from the client, so its range must be checked before it is used as an index.
  if (length == sizeof number && number < handles_.size()) {
    // The cast gives null for a slot that has been emptied as well as for a handle of another
    // kind, such as a directory in a READ. Both get the same refusal.
    if (auto* const handle = dynamic_cast<Kind*>(handles_[number].Get())) {
      return VUnknownPointer<Kind>::Retain(handle);
    }
  }
  VReportMessageParams refusal = MakeMessage(msg::SftpHandleInvalid, L"SftpSubsystem");
  refusal.AddFormattedInsert(L"%1!05d!", kKindInLog<Kind>);
  refusal.AddFormattedInsert(L"%1!05u!", id);
  LogReport(topic::kFiles, refusal);
  SendStatus(id, SSH_FX_BAD_MESSAGE, refusal);
  return {};
}

// Takes the handle out of the table first, then closes it and sends the status of the close.
void SftpSubsystem::AnswerClose(uint32_t id, SSHPacket& request) {
  const HandlePointer handle = ReadHandle<FileSystemHandle>(id, request);
  if (!handle) return;
  // The slot is emptied rather than erased, as erasing would shift the numbers of later handles
  // that the client still uses. The local reference keeps the object alive for Close below.
  std::ranges::find(handles_, handle.Get(), &HandlePointer::Get)->Release();
  // With no handle open, no READ can succeed, so the pool of reply buffers that AnswerRead draws
  // on can shrink.
  if (std::ranges::none_of(handles_, &HandlePointer::Get)) dataReplies_.Trim();
  SendStatus(id, handle->Close(0));
}

// ---- Opening. ----

void SftpSubsystem::AnswerOpen(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  OpenRequest open;
  open.attributes = SftpAttrib(version_);
  // The path is captured by value because this also runs in the completion of CreateFile, when the
  // local variables may be gone.
  const auto recordFailure = [this, path](uint32_t flags, const Status& status) {
    Log(msg::SftpNotOpened, path, status);
    files_->FireFileTrigger(IsCreating(flags), path, status.GetId());
  };

  // The layout of the request follows requestVersion_, which can be 6 while version_ is lower, see
  // AnswerVersionSelect.
  const Status readable = requestVersion_ >= 5 ? ReadOpenRequest(id, request, open)
                                               : ReadOldOpenRequest(id, request, open);
  // Both readers leave the client answered when they fail, so the failure is just recorded here. A
  // second status would break the rule of one reply for each request.
  if (!readable) return recordFailure(open.flags, readable);
  open.attributes.type = SftpFileType::Regular;

  // Copied now because open is moved into CreateFile, and the completion still needs the flags to
  // tell uploads from downloads.
  const uint32_t flags = open.flags;
  files_->CreateFile(path, std::move(open),
                     [=, this, pause = Pause(*this)](Status status, auto handle) {
                       // The folder "/" above the roots can be opened, too.
                       const bool isFile = status && dynamic_cast<IFileHandle*>(handle->Get());
                       if (isFile) return AddHandle(id, std::move(*handle));
                       // Success without a file handle means that a directory was opened. It
                       // becomes a failure for the client, and the handle isn't added to the
                       // table.
                       if (status) status = Status(EISDIR);
                       SendStatus(id, status);
                       recordFailure(flags, status);
                     });
}

Status SftpSubsystem::ReadOldOpenRequest(uint32_t id, SSHPacket& request, OpenRequest& open) {
  uint32_t flags;
  request.GetUInt32(&flags);
  // The flags come first: if the attributes can't be read, they tell whether an upload or a
  // download has failed.
  const Status translated = TranslateOpenFlags(flags, *session_->GetConfig(), open);
  // The attributes are read even if the flags were bad. If they can't be read either, that failure
  // wins, and SendBadMessage is skipped so that just one reply goes out.
  if (const Status read = ReadAttributes(id, request, open.attributes); !read) return read;
  if (!translated) SendBadMessage(id);
  return translated;
}

// Reads the layout of version 5 and later, with an access mask and flags. The flags are stored in
// open before anything can be refused, so that AnswerOpen can record what kind of transfer has
// failed.
Status SftpSubsystem::ReadOpenRequest(uint32_t id, SSHPacket& request, OpenRequest& open) {
  request.GetUInt32(&open.access);
  request.GetUInt32(&open.flags);
  if (const Status read = ReadAttributes(id, request, open.attributes); !read) return read;

  constexpr uint32_t kFlagsOfVersion5 = 0x1FF, kFlagsOfVersion6 = 0xFFFF;
  // The bit 0x200, for example, is undefined for version 5 but defined for version 6.
  const uint32_t defined = requestVersion_ >= 6 ? kFlagsOfVersion6 : kFlagsOfVersion5;
  const uint32_t disposition = open.flags & open_flag::kDispositionMask;
  Status allowed;
  // Values that the protocol doesn't define are told apart from defined ones that this server
  // doesn't support. The status code is the same for both, the report differs.
  if (disposition > open_flag::kTruncateExisting || open.flags & ~defined) {
    allowed = Status(msg::SftpParameterInvalid);
  } else if (open.attributes.flags & ~kAcceptedAttributes || open.flags & ~kSupportedOpenFlags) {
    allowed = Status(EOPNOTSUPP);
  }
  if (!allowed) SendStatus(id, SSH_FX_OP_UNSUPPORTED, allowed.GetReport());
  AddBlockFlags(*session_->GetConfig(), open);
  return allowed;
}

void SftpSubsystem::AnswerOpenDirectory(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  Trace(msg::OpenDirectoryRequested, path);
  // With three more fields, the client asks to be told of changes instead of getting a listing.
  constexpr size_t kWatchSize = 9;
  std::optional<WatchRequest> watch;
  // The three fields take 1 + 4 + 4 = 9 bytes. With fewer bytes left, watch stays empty.
  if (request.GetRemaining() >= kWatchSize) {
    // The optional must be filled here first, as the next two reads write into it.
    request.GetBoolean(&watch.emplace().includesSubtree);
    request.GetUInt32(&watch->filter);
    request.GetUInt32(&watch->bufferSize);
  }
  const auto answer = [=, this, pause = Pause(*this)](const Status& status, auto directory) {
    if (status) return AddHandle(id, std::move(*directory));
    Log(msg::SftpDirectoryNotOpened, path, status);
    SendStatus(id, status);
  };
  files_->OpenDirectory(path, answer, watch);
}

// ---- Reading. ----

void SftpSubsystem::AnswerRead(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<IFileHandle>(id, request);
  if (!file) return;
  uint64_t offset;
  uint32_t length;
  request.GetUInt64(&offset);
  request.GetUInt32(&length);
  // A client may ask for more than it gets. The protocol allows short reads, and the limit also
  // bounds the buffer taken below.
  length = std::min(length, kLongestRead);

  // Checked before a buffer is taken, so that a client that asks for data faster than it receives
  // it can't make the queue grow without limit.
  if (packets_->GetQueuedBytes() > GetServerConfig()->SFTPSendQueueByteLimit) {
    const Status full(msg::SftpQueueFull);
    Log(msg::SftpNotRead, length, file->GetRealPath(), full);
    return SendStatus(id, full);
  }

  // The file is read right into the reply.
  const SSHPacketPointer reply =
      BeginReply(dataReplies_.Take(kDataHeadSize + length), SSH_FXP_DATA, id);
  // Holds the place of the data's length, which isn't known until the read is done.
  reply->PutUInt32(0);
  uint8_t* const room = reply->PutRoom(length);
  // The completion captures both file and reply by value. It has to, because room points into the
  // reply's buffer, which must exist until the read has finished.
  file->Read({room, length}, offset, IFileHandle::Counting::Transfer,
             [=, this, pause = Pause(*this)](const Status& status, std::optional<size_t> count) {
               if (!status) {
                 // The end of the file is how a normal download stops, so it is sent to the client
                 // but not logged as an error.
                 if (status.GetId() != msg::EndOfFile) {
                   Log(msg::SftpNotRead, length, file->GetRealPath(), status);
                 }
                 return SendStatus(id, status);
               }
               // The length is the last field of the head. If 32768 bytes were wanted and 100
               // came, the field becomes 100 and the reply is cut to the head and 100 bytes.
               reply->PutUInt32At(kDataHeadSize - sizeof length, static_cast<uint32_t>(*count));
               reply->Truncate(kDataHeadSize + *count);
               // The limit of the send queue counts the length of replies, not their buffers. Short
               // replies in large buffers would take much more memory than it allows.
               Send(*count < length / 4 ? MakeObject<SSHPacket>(*reply) : reply);
             });
}

// ---- Writing: the data goes to the file as it arrives. ----

bool SftpSubsystem::IsStreamed(SSHPacket& header) {
  // The type is the byte after the packet's length, at index 4. Before INIT nothing is streamed.
  return isInitialized_ && header.GetView()[sizeof(uint32_t)] == SSH_FXP_WRITE;
}

// Starts a streamed WRITE by filling write_. OnStreamData then passes the data on piece by piece,
// and OnStreamEnd sends the reply. While write_ is empty, the other two do nothing, which is how a
// refused request is skipped.
void SftpSubsystem::OnStreamHeader(SSHPacket& header) {
  uint32_t size, id;
  header.GetUInt32(&size);
  header.Skip(1);
  header.GetUInt32(&id);
  Trace(msg::WriteRequested);
  auto file = ReadHandle<IFileHandle>(id, header);
  if (!file) return;  // OnStreamData then drops the data
  uint64_t offset;
  uint32_t length;
  header.GetUInt64(&offset);
  header.GetUInt32(&length);
  // The size doesn't count its own four bytes. With a size of 125 and a header of 29 bytes, 125 +
  // 4 - 29 = 100 bytes are still to come, so a length of 101 is refused.
  if (length > size + sizeof size - header.GetLength()) return SendBadMessage(id);
  // The length is stored twice: one copy stays for the log, the other counts down as data arrives.
  write_ = {id, std::move(file), offset, length, length, {}};
}

void SftpSubsystem::OnStreamData(SSHPacket::Bytes data, SSHPacket&) {
  if (!write_) return;
  // Bytes after the announced length are dropped: if 10 are left and 16 arrive, 10 are written.
  data = data.first(std::min<size_t>(data.size(), write_->left));
  if (data.empty()) return;
  // The client gets no answer for a single piece. A failure is kept in write_ until OnStreamEnd,
  // and a later failure replaces an earlier one.
  write_->file->Write(data, write_->offset, [this, pause = Pause(*this)](const Status& status) {
    if (!status && write_) write_->status = status;
  });
  write_->offset += data.size();
  write_->left -= static_cast<uint32_t>(data.size());
}

void SftpSubsystem::OnStreamEnd() {
  if (!write_) return;
  // Emptying write_ here makes room for the next WRITE, which can begin before Confirm has
  // finished. The completion works on its own copy.
  const Write write = *std::exchange(write_, std::nullopt);
  // For a file on another server, that server's answer takes a round trip. The client's next
  // requests don't wait for it.
  packets_->DeferReply();
  write.file->Confirm(
      [write, self = VUnknownPointer<SftpSubsystem>::Retain(this)](const Status& confirmed) {
        // A failed write outranks the confirmation, whose status counts if no piece has failed.
        const Status& status = write.status ? confirmed : write.status;
        // If the client has left, the log record of the file's close is enough.
        if (!status && status.GetId() != ECANCELED) {
          self->Log(msg::SftpNotWritten, write.length, write.file->GetRealPath(), status);
        }
        self->SendStatus(write.id, status);
        // Pairs with DeferReply above and comes after the status, so that the deferral covers the
        // reply.
        self->packets_->EndDeferral();
      });
}

// Only a WRITE that is too short to be streamed comes here.
void SftpSubsystem::AnswerWrite(uint32_t id, SSHPacket& request) {
  // If the handle is bad, ReadHandle has already answered, so there is one reply in either case.
  if (ReadHandle<IFileHandle>(id, request)) SendBadMessage(id);
}

// Without this extension, sshfs tells programs that their data is on the disk though it may not be.
void SftpSubsystem::AnswerSync(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<IFileHandle>(id, request);
  if (!file) return;
  file->Sync([=, this, pause = Pause(*this)](const Status& status) { SendStatus(id, status); });
}

// ---- Attributes. ----

void SftpSubsystem::AnswerFStat(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<IFileHandle>(id, request);
  if (!file) return;
  const uint32_t attributes = ReadWantedAttributes(request);
  file->Stat(attributes, MakeStatAnswer(id, file->GetRealPath()));
}

void SftpSubsystem::AnswerFSetStat(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<IFileHandle>(id, request);
  if (!file) return;
  const VString& path = file->GetRealPath();
  // When this returns true, nothing more may be sent for the request.
  if (RefuseIfDenied(id, sftp_command::kFSetStat, path)) return;
  SftpAttrib attributes(version_);
  Status status = ReadAttributes(id, request, attributes);
  // Version 3 names owner and group by their numbers.
  const uint32_t supported = kAcceptedAttributes | (version_ <= 3 ? sftp_attr::kUidGid : 0u);
  // If reading the attributes failed, this is skipped, and the failure is logged below without a
  // second reply.
  if (status && attributes.flags & ~supported) {
    status = Status(msg::SftpNotSupported);
    SendStatus(id, status);
  }
  if (!status) return Log(msg::SftpNotChanged, path, status);
  // Only this copy loses the size. The file itself still gets the full attributes.
  SftpAttrib logged = attributes;
  // Many uploads set the size at their end. The log record of the close has it anyway.
  if (file->HasBeenWritten()) logged.DropSize();
  file->SetStat(attributes, MakeChangeAnswer(id, path, logged));
}

// ---- Directories and text. ----

void SftpSubsystem::AnswerReadDirectory(uint32_t id, SSHPacket& request) {
  constexpr size_t kMostEntries = 100;  // many, as most clients wait for each answer
  const auto directory = ReadHandle<IDirectoryHandle>(id, request);
  if (!directory) return;
  directory->GetNextEntries(
      kMostEntries, [=, this, pause = Pause(*this)](const Status& status,
                                                    const std::vector<DirectoryEntry>& entries) {
        SendEntries(id, status, entries);
      });
}

void SftpSubsystem::SendEntries(uint32_t id, const Status& status,
                                const std::vector<DirectoryEntry>& entries) {
  // The last entries can come together with NoMoreFiles, which counts as a failed status. So that
  // status is an error for the client only if there are no entries to send.
  const bool isLast = status.GetId() == msg::NoMoreFiles;
  if (isLast && entries.empty()) return SendStatus(id, status);
  if (!status && !isLast) return SendStatus(id, SSH_FX_FAILURE, status.GetReport());

  const uint32_t columns =
      session_->GetConfig()->UseUNIXFormatForSFTPFileListing
          ? listing_line::kColumns | listing_line::kSlash | listing_line::kPlainDay
          : listing_line::kSlash | listing_line::kFullDate;
  constexpr size_t kUsualEntrySize = 200;
  const SSHPacketPointer reply = MakeReply(SSH_FXP_NAME, id, entries.size() * kUsualEntrySize);
  reply->PutUInt32(static_cast<uint32_t>(entries.size()));
  for (const DirectoryEntry& entry : entries) {
    const VString name = PathToUserLocale(entry.name);
    reply->PutString(ToPeerPath(name));
    // Up to version 3, an entry has a readable line like that of `ls -l` between its name and its
    // attributes.
    if (version_ <= 3) {
      const VUnicodeString line = FormatListingLine(PathToText(name), entry.attributes, columns);
      reply->PutString(ToPeerPath(VUnicodeToUTF8(line)));
    }
    PutAttributes(*reply, entry.attributes);
  }
  // Version 6 can mark the end of the list, which saves the client another request. Older clients
  // ask again until a status comes instead of entries.
  if (version_ >= 6 && isLast) reply->PutBoolean(true);
  Send(reply);
}

void SftpSubsystem::AnswerTextSeek(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<SftpTextFileHandle>(id, request);
  if (!file) return;
  uint64_t line;
  request.GetUInt64(&line);
  const Status status = file->TextSeek(line);
  if (!status) Log(msg::SftpLineNotFound, line, file->GetRealPath(), status);
  SendStatus(id, status);
}

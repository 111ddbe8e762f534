// Requests, and how their replies are read.

#include <algorithm>
#include <cstdio>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/client/ServerText.h"
#include "ssh/sftp/SftpAttribVersions.h"
#include "ssh/sftp/SftpOpenFlags.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace SSH2 {

// Builds the requests of the channel and turns their replies into handles, attributes, names and
// data. A public method begins a packet, adds its fields in the order of the protocol and passes
// it to one of the SendFor functions, which wraps the caller's sink in a function that reads the
// reply. Such a function reads everything before it calls the sink: if the reply ends too soon, it
// is called again with a null reply, and the caller must hear only once. A null request stands for
// something that the server can't do.
static uint32_t lastHandleNumber = 0;

// The handle's bytes are still inside the reply when this is called, so they are copied. The
// reference to the channel keeps it alive for the destructor.
SftpHandleRep::SftpHandleRep(SftpChannel& channel, SSHPacket::Bytes bytes)
    : channel_(SftpChannelPointer::Retain(&channel)),
      bytes_(bytes.begin(), bytes.end()),
      number_(++lastHandleNumber) {}

// CloseHandle gets an object that is being destroyed, so it may use it only during the call and
// must not retain it. After an explicit CloseHandle nothing more is sent.
SftpHandleRep::~SftpHandleRep() {
  if (!isClosed_ && !channel_->IsClosed()) channel_->CloseHandle(*this, [](const SftpReport&) {});
}

// ---- The kinds of requests. ----

SSHPacketPointer SftpChannel::Begin(uint8_t type, const SftpHandleRep& handle, size_t dataSize) {
  SSHPacketPointer request = Begin(type, dataSize);
  request->PutString(handle.GetBytes());
  return request;
}

SSHPacketPointer SftpChannel::Begin(uint8_t type, const VString& path, int level,
                                    const wchar_t* trace) {
  // The level is tested here so that the path isn't decoded for a trace that nobody will see.
  if (pump_.GetDebugLevel() >= level && !IsUntraced(type)) {
    pump_.Trace(level, trace, DecodeServerText(path));
  }
  SSHPacketPointer request = Begin(type, path.length());
  request->PutString(path);
  return request;
}

void SftpChannel::SendForStatus(const SSHPacketPointer& request, StatusSink sink,
                                IQueueProgress* progress) {
  // The type is the byte at offset 4 of the packet. An extended request may be answered with
  // EXTENDED_REPLY as well as STATUS; for the status alone, the contents of that reply are
  // ignored.
  const bool isExtended = request && request->GetView()[sizeof(uint32_t)] == SSH_FXP_EXTENDED;
  Send(
      request, isExtended ? SSH_FXP_EXTENDED_REPLY : SSH_FXP_STATUS,
      [sink = std::move(sink)](const SftpReport& report, SSHPacket*) { sink(report); }, progress);
}

void SftpChannel::SendWithAttributes(const SSHPacketPointer& request, SftpAttrib& attributes,
                                     bool onlySupported, StatusSink sink) {
  // The conversion changes the attributes in place, which is why the public methods take them by
  // value. If it fails, the request begun by the caller is dropped and the sink gets the failure.
  if (!ConvertForServer(attributes, version_)) return SendForStatus({}, std::move(sink));
  onlySupported ? attributes.Encode(*request, info_.attributeMask, info_.attributeBits)
                : attributes.Encode(*request);
  SendForStatus(request, std::move(sink));
}

void SftpChannel::SendForHandle(const SSHPacketPointer& request, HandleSink sink) {
  Send(request, SSH_FXP_HANDLE,
       [this, sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         constexpr size_t kLongestHandle = 256;
         if (!reply) return sink(report, {});
         SSHPacket::Bytes bytes;
         reply->GetStringInPlace(&bytes);
         // A longer handle is a malformed reply, as the protocol allows no more than 256 bytes.
         if (bytes.size() > kLongestHandle) throw SSHPacketError();
         auto handle = MakeObject<SftpHandleRep>(*this, bytes);
         pump_.Trace(kLevelServices, L"RECV : Handle[%1!08x!]", handle->number_);
         // The sink takes over the reference. If it drops it, the destructor sends CLOSE, so a
         // handle that comes too late to be of use isn't left open on the server.
         sink(report, std::move(handle));
       });
}

void SftpChannel::SendForAttributes(const SSHPacketPointer& request, uint32_t wanted,
                                    StatSink sink) {
  using namespace sftp_attr;
  constexpr uint32_t kUsual = kSize | kPermissions | kAccessTime | kCreateTime | kModifyTime;
  constexpr uint32_t kDefined = 0x8000FFFD;
  // Before version 4 the request has no such field, and the server chooses what it returns. The
  // mask clears the bits 0x7FFF0002: 0x3 is sent as 0x1, for example.
  if (version_ >= 4) request->PutUInt32(wanted == 0 ? kUsual : wanted & kDefined);
  Send(request, SSH_FXP_ATTRS,
       [this, sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         if (!reply) return sink(report, {});
         SftpAttrib attributes = ReadAttributes(*reply);
         if (options_.tracesLookUps) {
           pump_.Trace(kLevelServices, L"RECV : Attrs, flags = %1!08x!", attributes.flags);
         }
         sink(report, std::move(attributes));
       });
}

void SftpChannel::SendForName(const SSHPacketPointer& request, NameSink sink) {
  Send(request, SSH_FXP_NAME,
       [this, sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         if (!reply) return sink(report, {});
         std::vector<SftpName> names = ReadNames(*reply);
         // A success must bring a name, since callers rely on a value. Names after the first are
         // ignored.
         if (names.empty()) throw SSHPacketError();
         sink(report, std::move(names.front()));
       });
}

SftpAttrib SftpChannel::ReadAttributes(SSHPacket& reply) const {
  SftpAttrib attributes(version_);
  if (!attributes.Decode(reply)) throw SSHPacketError();
  return attributes;
}

// The long name is a line of «ls -l».
static void TakeAccounts(const VString& longName, SftpAttrib& attributes) {
  // Each buffer has room for one character more than its width in the format, for the final zero.
  // The two must be changed together.
  char mode[16], links[16], owner[256], group[256];
  // From "-rw-r--r-- 1 root wheel 120 ..." this takes "root" and "wheel". With fewer than four
  // words the attributes stay as they were.
  if (sscanf(longName.c_str(), "%15s %15s %255s %255s", mode, links, owner, group) != 4) return;
  attributes.owner = DecodeServerText(owner);
  attributes.group = DecodeServerText(group);
  attributes.flags |= sftp_attr::kOwnerGroup;
}

std::vector<SftpName> SftpChannel::ReadNames(SSHPacket& reply) {
  constexpr uint32_t kMostNames = 1 << 16;  // names take far more memory than their bytes
  const bool isOpenSsh = pump_.Has(Capability::CertificateAlgorithms);  // known of no other server
  uint32_t count;
  reply.GetUInt32(&count);
  if (options_.tracesLookUps) pump_.Trace(kLevelServices, L"RECV : Names, count %1!u!", count);
  // The check precedes the loop, so a false count can't make the list grow: 65,536 names pass,
  // 65,537 don't.
  if (count > kMostNames) throw SSHPacketError();
  std::vector<SftpName> names;
  for (VString name, longName; count > 0; --count) {
    reply.GetString(name);
    // Up to version 3 a long name stands before the attributes. It must be read even if it isn't
    // used, or its bytes would be taken for attributes.
    if (version_ <= 3) reply.GetString(longName);
    names.push_back({name, ReadAttributes(reply)});
    // Attributes of version 3 have only the numbers of owner and group. The names are taken from
    // the long name just for OpenSSH, whose form of the line is known.
    if (version_ <= 3 && isOpenSsh) TakeAccounts(longName, names.back().attributes);
  }
  return names;
}

// ---- Opening and closing. ----

void SftpChannel::Open(const VString& path, uint32_t access, uint32_t flags, SftpAttrib attributes,
                       HandleSink sink) {
  if (!ConvertForServer(attributes, version_)) return SendForHandle({}, std::move(sink));
  // This comes first because the test for appending and ToOldOpenFlags both work on the expanded
  // rights.
  access = ExpandGenericAccess(access);
  const SSHPacketPointer request = Begin(SSH_FXP_OPEN, path.length());
  request->PutString(path);
  if (version_ >= 5) {
    // Most servers refuse writes if the client has asked only for the right to append.
    if (access & file_access::kAppendData) access |= file_access::kWriteData;
    // ProFTPD can append, but announces no flag for it. Without the flag, the lines of several
    // clients would replace each other.
    const bool isAtomic = info_.openFlags & open_flag::kAppendAtomic;
    if (flags & open_flag::kAppendAtomic && !isAtomic) flags |= open_flag::kAppend;
    // Flags that the server hasn't announced are removed, except kAppend. If kAppendAtomic is
    // asked for but not announced, kAppend has just been added, and it alone of the two remains.
    flags &= info_.openFlags | open_flag::kAppend;
    pump_.Trace(kLevelServices, L"SEND : Open_v6: %1, access: 0x%2!x!, flags = 0x%3!x!",
                DecodeServerText(path), access, flags);
    request->PutUInt32(access);
    request->PutUInt32(flags);
    attributes.Encode(*request, info_.attributeMask, info_.attributeBits);
  } else {
    const uint32_t oldFlags = ToOldOpenFlags(access, flags);
    pump_.Trace(kLevelEvents, L"SEND : Open: %1, mode 0x%2!x!", DecodeServerText(path), oldFlags);
    request->PutUInt32(oldFlags);
    attributes.Encode(*request);
  }
  SendForHandle(request, std::move(sink));
}

void SftpChannel::OpenDir(const VString& path, HandleSink sink) {
  SendForHandle(Begin(SSH_FXP_OPENDIR, path, kLevelServices, L"SEND : OpenDir %1"),
                std::move(sink));
}

void SftpChannel::CloseHandle(SftpHandleRep& handle, StatusSink sink) {
  // Set before the reply arrives, so that the destructor doesn't send a second CLOSE in the
  // meantime.
  handle.isClosed_ = true;
  // With the connection gone there is nothing left to close. The call is queued because a sink
  // must not run inside the function that was called.
  if (!packets_) return dispatcher_->QueueCall([sink = std::move(sink)] { sink(SftpReport()); });
  pump_.Trace(kLevelServices, L"SEND : Close[%1!08x!]", handle.number_);
  SendForStatus(Begin(SSH_FXP_CLOSE, handle), std::move(sink));
}

// ---- Handles. ----

void SftpChannel::Read(const SftpHandleRep& handle, uint64_t offset, uint32_t length,
                       DataSink sink) {
  // The reduced length is also the one that the reply is checked against. A caller that asks for 1
  // MiB gets at most 256 KiB and has to ask again for the rest.
  length = std::min(length, kLongestData);
  const SSHPacketPointer request = Begin(SSH_FXP_READ, handle);
  request->PutUInt64(offset);
  request->PutUInt32(length);
  Send(request, SSH_FXP_DATA,
       [length, sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         if (!reply) return sink(report, {});
         SSHPacket::Bytes data;
         reply->GetStringInPlace(&data);
         if (data.size() > length) throw SSHPacketError();
         // Empty data becomes the end of the file, since success promises at least one byte and a
         // reading loop would otherwise make no progress.
         sink(data.empty() ? SftpStatusToReport(SSH_FX_EOF) : report, data);
       });
}

void SftpChannel::Write(const SftpHandleRep& handle, uint64_t offset, SSHPacket::Bytes data,
                        StatusSink sink, IQueueProgress* progress) {
  // Nothing is cut off here, unlike in Read, and a status doesn't tell how much was written.
  // Callers must therefore split their data by GetMaxWriteLength.
  const SSHPacketPointer request = Begin(SSH_FXP_WRITE, handle, data.size());
  request->PutUInt64(offset);
  request->PutString(data);
  SendForStatus(request, std::move(sink), progress);
}

void SftpChannel::FStat(const SftpHandleRep& handle, uint32_t wanted, StatSink sink) {
  pump_.Trace(kLevelServices, L"SEND : FStat[%1!08x!]", handle.number_);
  SendForAttributes(Begin(SSH_FXP_FSTAT, handle), wanted, std::move(sink));
}

void SftpChannel::FSetStat(const SftpHandleRep& handle, SftpAttrib attributes, StatusSink sink) {
  pump_.Trace(kLevelServices, L"SEND : FSetStat[%1!08x!]", handle.number_);
  SendWithAttributes(Begin(SSH_FXP_FSETSTAT, handle), attributes, /*onlySupported=*/true,
                     std::move(sink));
}

void SftpChannel::Sync(const SftpHandleRep& handle, StatusSink sink) {
  // Queued like the answer to a real request, so callers need no separate path for servers without
  // the extension.
  if (!info_.hasSync)
    return dispatcher_->QueueCall([sink = std::move(sink)] { sink(SftpReport()); });
  SSHPacket data;
  data.PutString(handle.GetBytes());
  ExtendedForStatus("fsync@openssh.com", data, std::move(sink));
}

void SftpChannel::ReadDir(const SftpHandleRep& handle, ListSink sink) {
  pump_.Trace(kLevelServices, L"SEND : Readdir[%1!08x!]", handle.number_);
  Send(Begin(SSH_FXP_READDIR, handle), SSH_FXP_NAME,
       [this, sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         if (!reply) return sink(report, {});
         std::vector<SftpName> names = ReadNames(*reply);
         bool isLast = names.empty();
         // Some replies have a flag after the names that tells whether the list is complete. Where
         // it is present it decides; otherwise only an empty batch counts as the last. The names
         // of a last batch are still delivered, together with the end of file.
         if (reply->GetRemaining() > 0) reply->GetBoolean(&isLast);
         sink(isLast ? SftpStatusToReport(SSH_FX_EOF) : report, std::move(names));
       });
}

// ---- Paths. ----

void SftpChannel::Stat(const VString& path, uint32_t wanted, StatSink sink) {
  SendForAttributes(Begin(SSH_FXP_STAT, path, kLevelEvents, L"SEND : Stat %1"), wanted,
                    std::move(sink));
}

void SftpChannel::LStat(const VString& path, uint32_t wanted, StatSink sink) {
  SendForAttributes(Begin(SSH_FXP_LSTAT, path, kLevelServices, L"SEND : LStat %1"), wanted,
                    std::move(sink));
}

void SftpChannel::SetStat(const VString& path, SftpAttrib attributes, StatusSink sink) {
  SendWithAttributes(Begin(SSH_FXP_SETSTAT, path, kLevelServices, L"SEND : SetStat %1"), attributes,
                     /*onlySupported=*/true, std::move(sink));
}

void SftpChannel::Remove(const VString& path, StatusSink sink) {
  SendForStatus(Begin(SSH_FXP_REMOVE, path, kLevelServices, L"SEND : Remove %1"), std::move(sink));
}

void SftpChannel::MakeDir(const VString& path, SftpAttrib attributes, StatusSink sink) {
  // A new directory gets the attributes encoded without the server's masks, unlike in SetStat and
  // FSetStat.
  SendWithAttributes(Begin(SSH_FXP_MKDIR, path, kLevelEvents, L"SEND : MkDir %1"), attributes,
                     /*onlySupported=*/false, std::move(sink));
}

void SftpChannel::RemoveDir(const VString& path, StatusSink sink) {
  SendForStatus(Begin(SSH_FXP_RMDIR, path, kLevelEvents, L"SEND : RmDir %1"), std::move(sink));
}

void SftpChannel::ReadLink(const VString& path, NameSink sink) {
  SendForName(Begin(SSH_FXP_READLINK, path, kLevelEvents, L"SEND : Readlink %1"), std::move(sink));
}

SftpServerInfo::SymlinkOrder SftpChannel::GetSymlinkOrder() const {
  using enum SftpServerInfo::SymlinkOrder;
  // What is recorded about this server goes before what its identification suggests. If neither
  // settles the order, it stays Unknown and CreateLink refuses symbolic links.
  if (info_.symlinkOrder != Unknown) return info_.symlinkOrder;
  return pump_.Has(Capability::SymlinkTakesTargetFirst) ? TargetFirst : Unknown;
}

bool SftpChannel::CanCreateLink(bool symbolic) const {
  if (version_ >= 6) return true;
  return symbolic ? GetSymlinkOrder() != SftpServerInfo::SymlinkOrder::Unknown : info_.hasHardLink;
}

void SftpChannel::CreateLink(const VString& link, const VString& target, bool symbolic,
                             StatusSink sink) {
  // With the two names in the wrong order, the server would make the link at the target's path.
  if (!CanCreateLink(symbolic)) return SendForStatus({}, std::move(sink));
  pump_.Trace(kLevelEvents, L"SEND : %1 %2 -> %3", symbolic ? L"SymLink" : L"HardLink",
              DecodeServerText(link), DecodeServerText(target));
  const bool isOld = version_ < 6;
  // Three forms exist. For a link "/a" to "/b", the hard link extension takes "/b", "/a"; SYMLINK
  // takes the order found for the server; LINK of version 6 takes "/a", "/b" and then whether the
  // link is symbolic.
  const bool hasTargetFirst =
      isOld && (!symbolic || GetSymlinkOrder() == SftpServerInfo::SymlinkOrder::TargetFirst);
  SSHPacket names;
  names.PutString(hasTargetFirst ? target : link);
  names.PutString(hasTargetFirst ? link : target);
  if (isOld && !symbolic) return ExtendedForStatus("hardlink@openssh.com", names, std::move(sink));
  const SSHPacketPointer request = Begin(isOld ? SSH_FXP_SYMLINK : SSH_FXP_LINK);
  request->PutBytes(names.GetView());
  if (!isOld) request->PutBoolean(symbolic);
  SendForStatus(request, std::move(sink));
}

void SftpChannel::StatVfs(const VString& path, SpaceSink sink) {
  SSHPacket data;
  data.PutString(path);
  const SSHPacketPointer request =
      info_.hasStatVfs ? BeginExtended("statvfs@openssh.com", data) : SSHPacketPointer();
  Send(request, SSH_FXP_EXTENDED_REPLY,
       [sink = std::move(sink)](const SftpReport& report, SSHPacket* reply) {
         if (!reply) return sink(report, {});
         vfstat space;
         // The eleven numbers are read in the order in which the reply has them, so the order of
         // this list matters and not that of the structure.
         for (uint64_t* field :
              {&space.blockSize, &space.fragmentSize, &space.blocks, &space.freeBlocks,
               &space.availableBlocks, &space.files, &space.freeFiles, &space.availableFiles,
               &space.fileSystemId, &space.flags, &space.maximumNameLength}) {
           reply->GetUInt64(field);
         }
         sink(report, space);
       });
}

// ---- Extensions. ----

SSHPacketPointer SftpChannel::BeginExtended(const char* name, const SSHPacket& data) {
  // Extended requests exist from version 3 on. The null packet makes the sink of any of the
  // callers below fail.
  if (version_ < 3) return {};
  pump_.Trace(kLevelServices, L"SEND : extended request %1!hs!", name);
  SSHPacketPointer request = Begin(SSH_FXP_EXTENDED, data.GetLength());
  // The data goes into a new packet, which must be marked as sensitive too, and is so before they
  // are added.
  if (data.IsSensitive()) request->SetSensitive();
  request->PutString(name);
  request->PutBytes(data.GetView());
  return request;
}

void SftpChannel::Extended(const char* name, const SSHPacket& data, ReplySink sink) {
  Send(BeginExtended(name, data), SSH_FXP_EXTENDED_REPLY, std::move(sink));
}

void SftpChannel::ExtendedForStatus(const char* name, const SSHPacket& data, StatusSink sink) {
  SendForStatus(BeginExtended(name, data), std::move(sink));
}

void SftpChannel::ExtendedForName(const char* name, const SSHPacket& data, NameSink sink) {
  // The answer is expected as NAME and not as EXTENDED_REPLY, so it is read like that of REALPATH.
  SendForName(BeginExtended(name, data), std::move(sink));
}

}  // namespace SSH2

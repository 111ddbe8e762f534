/*
 * Serves SFTP requests on one channel: checks the user's right, dispatches packets to handlers,
 * and holds the helpers with which handlers read requests and build replies. CreateSftpSubsystem
 * makes the object, whose constructor hooks it to the packet channel as sink. INIT has to come
 * first; then OnPacket finds a request by its number, and AnswerExtended finds an extension by its
 * name. Reply layouts follow version_, while status codes follow requestVersion_. When the channel
 * closes, OnClose drops the write in progress and then closes the handles, and the destructor
 * closes those added since.
 */
#include "server/tervoxd/sftp/SftpSubsystem.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/tervoxd/sftp/SftpStatus.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/SystemPath.h"
#include "ssh/packet/SshMessages.h"

using namespace SSH2;

// OnPacket searches this by number, so the order of rows has no effect. INIT and VERSION have no
// row because OnPacket deals with them before the search. A row alone doesn't make a request
// served: IsServed can still turn down SYMLINK and LINK by version.
const SftpSubsystem::RequestType SftpSubsystem::kRequests[] = {
    {SSH_FXP_OPEN, msg::OpenRequested, &SftpSubsystem::AnswerOpen},
    {SSH_FXP_CLOSE, msg::CloseRequested, &SftpSubsystem::AnswerClose},
    {SSH_FXP_READ, msg::ReadRequested, &SftpSubsystem::AnswerRead},
    {SSH_FXP_WRITE, msg::WriteRequested, &SftpSubsystem::AnswerWrite},
    {SSH_FXP_LSTAT, msg::LStatRequested, &SftpSubsystem::AnswerLStat},
    {SSH_FXP_FSTAT, msg::FStatRequested, &SftpSubsystem::AnswerFStat},
    {SSH_FXP_SETSTAT, msg::SetStatRequested, &SftpSubsystem::AnswerSetStat},
    {SSH_FXP_FSETSTAT, msg::FSetStatRequested, &SftpSubsystem::AnswerFSetStat},
    {SSH_FXP_OPENDIR, 0, &SftpSubsystem::AnswerOpenDirectory},
    {SSH_FXP_READDIR, msg::ReadDirectoryRequested, &SftpSubsystem::AnswerReadDirectory},
    {SSH_FXP_REMOVE, msg::RemoveRequested, &SftpSubsystem::AnswerRemove},
    {SSH_FXP_MKDIR, msg::MakeDirectoryRequested, &SftpSubsystem::AnswerMakeDirectory},
    {SSH_FXP_RMDIR, msg::RemoveDirectoryRequested, &SftpSubsystem::AnswerRemoveDirectory},
    {SSH_FXP_REALPATH, msg::RealpathRequested, &SftpSubsystem::AnswerRealpath},
    {SSH_FXP_STAT, msg::StatRequested, &SftpSubsystem::AnswerStat},
    {SSH_FXP_RENAME, 0, &SftpSubsystem::AnswerRename},
    {SSH_FXP_READLINK, msg::ReadLinkRequested, &SftpSubsystem::AnswerReadLink},
    {SSH_FXP_SYMLINK, msg::SymlinkRequested, &SftpSubsystem::AnswerSymlink},
    {SSH_FXP_LINK, msg::LinkRequested, &SftpSubsystem::AnswerLink},
    {SSH_FXP_EXTENDED, msg::ExtensionRequested, &SftpSubsystem::AnswerExtended},
};

// Names are compared byte for byte, with case and any "@domain" suffix. These handlers get the
// request positioned just after the name.
const std::vector<SftpSubsystem::ExtensionType> SftpSubsystem::kExtensions = {
    {"space-available", &SftpSubsystem::AnswerSpaceAvailable},
    {"statvfs@openssh.com", &SftpSubsystem::AnswerStatvfs},
    {"posix-rename@openssh.com", &SftpSubsystem::AnswerPosixRename},
    {"text-seek", &SftpSubsystem::AnswerTextSeek},
    {"vendor-id", &SftpSubsystem::AnswerVendorId},
    {"version-select", &SftpSubsystem::AnswerVersionSelect},
    {"home-directory", &SftpSubsystem::AnswerHomeDirectory},
    {"copy-file", &SftpSubsystem::AnswerCopyFile},
    {"get-temp-folder", &SftpSubsystem::AnswerGetTempFolder},
    {"make-temp-folder", &SftpSubsystem::AnswerMakeTempFolder},
    {"check-file-handle", &SftpSubsystem::AnswerCheckFileHandle},
    {"check-file-name", &SftpSubsystem::AnswerCheckFileName},
    {"get-volume-information@" VENDOR_DOMAIN, &SftpSubsystem::AnswerVolumeInformation},
    {"limits@openssh.com", &SftpSubsystem::AnswerLimits},
    {"hardlink@openssh.com", &SftpSubsystem::AnswerHardLink},
    {"fsync@openssh.com", &SftpSubsystem::AnswerSync},
    {"users-groups-by-id@openssh.com", &SftpSubsystem::AnswerAccountNames},
};

// ---- The beginning. ----

static VUnknownPointer<IUnknown> CreateSftpSubsystem(IPacketPump& pump, IChannelProcessor& channel,
                                                     bool wantReply) {
  // The cast is to a reference, so a pump whose sink is no client session ends in std::bad_cast,
  // not in a null pointer.
  auto& session = dynamic_cast<IClientSession&>(*pump.GetSink());
  const UserPointer user = session.GetUser();
  // Checked before anything is built: a user without the right leaves a log entry, and the caller
  // gets null with no success sent from here.
  if (!session.HasRight(access_type::kSftp)) {
    LogForSession(session, topic::kFiles, msg::SftpAccessDenied, user->GetDisplayName());
    return {};
  }
  auto subsystem = MakeObject<SftpSubsystem>(session, pump, channel);
  // Sent after construction, so the subsystem is already the channel's sink when the client learns
  // that it may send INIT. If the constructor throws, no success has gone out.
  channel.SendSuccess(wantReply);
  return subsystem;
}

void RegisterSftpSubsystem() {
  RegisterSubsystem("sftp", CreateSftpSubsystem);
}

SftpSubsystem::SftpSubsystem(IClientSession& session, IPacketPump& pump, IChannelProcessor& channel)
    : SubsystemSink(channel),
      session_(SessionPointer::Retain(&session)),
      user_(session.GetUser()),
      packets_(MakeObject<PacketChannel>(pump, channel, /*closesWithExitStatus=*/true)),
      files_(MakeObject<VirtualFileSystem>(session, VirtualFileSystem::Protocol::Sftp)),
      knowsVersion4_(pump.CanDoSftpVersion4()),
      wantsVersionsAsPlainString_(pump.Has(SSH2::Capability::PlainSftpVersions)),
      sendsLinkFirst_(pump.Has(SSH2::Capability::SymlinkInDraftOrder)) {
  // The sum is 4 for the packet length, 1 for the type, 4 for the id, 4 for the handle's length, 4
  // for the handle, 8 for the offset and 4 for the data length: 29. It must change if handles get
  // another size.
  constexpr size_t kWriteHeaderSize = 29;  // up to the data: this server's handles have 4 bytes
  packets_->EnableStreaming(kWriteHeaderSize);
  packets_->EnableYielding(GetTimerQueue());
  // Set last, when streaming and yielding are configured and the fields are ready for a first
  // packet.
  packets_->SetSink(this);
}

// ---- The end. ----

SftpSubsystem::~SftpSubsystem() {
  CloseHandles(/*suppressesTriggers=*/true);  // files whose opening ended after OnClose
}

// SFTP uses just the main data stream, so extended data of whatever type ends the channel.
void SftpSubsystem::OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) {
  Log(msg::SftpPacketInvalid);
  Close();
}

void SftpSubsystem::OnClose(const IReportMessageParams& reason) {
  if (reason.GetMessageId() == msg::ChannelProtocolError) Log(msg::SftpPacketInvalid);
  // The write holds its own reference to the file, which is let go before the handles are closed.
  write_.reset();
  CloseHandles(/*suppressesTriggers=*/false);
  Log(msg::SftpTerminated);
  SubsystemSink::OnClose(reason);
}

void SftpSubsystem::CloseHandles(bool suppressesTriggers) {
  // The exchange empties handles_ before the first Close, so code that runs during closing finds
  // no handles, and a second call closes nothing twice. Null entries are slots that were freed
  // earlier.
  for (const HandlePointer& handle : std::exchange(handles_, {})) {
    if (!handle) continue;
    if (suppressesTriggers) handle->SuppressTriggers();
    (void)handle->Close(msg::SftpHandleClosedAbnormally);  // which logs a failure
  }
}

// ---- Requests. ----

// Version 6 replaces SYMLINK with LINK. A client that negotiated "partial-v6" may send either.
bool SftpSubsystem::IsServed(const RequestType& type) const {
  // With version_ 3 and requestVersion_ 3 only SYMLINK passes, with 6 and 6 only LINK. With
  // version_ 5 and requestVersion_ 6 both pass, which is the "partial-v6" case.
  if (type.number == SSH_FXP_SYMLINK) return version_ < 6;
  if (type.number == SSH_FXP_LINK) return requestVersion_ >= 6;
  return true;
}

void SftpSubsystem::OnPacket(SSHPacket& record) {
  uint8_t number;
  record.Skip(sizeof(uint32_t));
  record.GetByte(&number);
  // INIT carries a version number where other requests have their id, so it must branch off before
  // an id is read. A repeated INIT takes this way too.
  if (number == SSH_FXP_INIT) return AnswerInit(record);
  // VERSION is the server's own answer to INIT, so a client that sends it breaks the protocol.
  // Both cases close the channel, whereas an unknown request later on costs just a refusal.
  if (!isInitialized_ || number == SSH_FXP_VERSION) {
    Log(isInitialized_ ? msg::SftpVersionPacketReceived : msg::SftpInitMissing);
    return Close();
  }

  const auto* const type = std::ranges::find(kRequests, number, &RequestType::number);
  uint32_t id;
  if (type == std::end(kRequests) || !IsServed(*type)) {
    const VReportMessageParams refusal = MakeMessage(msg::SftpPacketUnknown, number);
    LogReport(topic::kFiles, refusal);
    // A reply needs the request's id. If fewer than 4 bytes are left, the packet is logged and
    // dropped, and the channel stays open.
    if (record.GetRemaining() < sizeof id) return;
    record.GetUInt32(&id);
    return SendStatus(id, SSH_FX_OP_UNSUPPORTED, refusal);
  }

  // Read outside the try block, as BAD_MESSAGE can't be addressed without an id. An SSHPacketError
  // from here passes to the caller.
  record.GetUInt32(&id);
  if (type->trace) Trace(type->trace);
  try {
    (this->*type->answer)(id, record);
  } catch (const SSHPacketError&) {
    // Covers what throws before the handler returns, not completions that run later. A handler
    // that replied and then threw would give one id two replies, so handlers have to read their
    // fields before they act.
    SendBadMessage(id);
  }
}

void SftpSubsystem::AnswerExtended(uint32_t id, SSHPacket& request) {
  VString name;
  request.GetString(name);
  const auto type = std::ranges::find(kExtensions, std::string_view(name), &ExtensionType::name);
  if (type != kExtensions.end()) return (this->*type->answer)(id, request);
  // One message serves both the log and the client.
  const VReportMessageParams refusal = MakeMessage(msg::SftpExtensionUnknown, name);
  LogReport(topic::kFiles, refusal);
  SendStatus(id, SSH_FX_OP_UNSUPPORTED, refusal);
}

// ---- What many requests need. ----

bool SftpSubsystem::ReadPath(SSHPacket& request, VString& path) {
  // False comes back where a SSHPacketNoThrowScope is in force, and path is then not converted.
  // Handlers that ignore the result rely on the exception instead, which OnPacket turns into
  // BAD_MESSAGE.
  if (!request.GetString(path)) return false;
  path = PathFromClient(path);
  return true;
}

// True means that the reply is already sent, so the caller must return without another. The path
// goes to the log but not into the text for the client.
bool SftpSubsystem::RefuseIfDenied(uint32_t id, uint32_t command, const VString& path) {
  if (session_->MayUseSftpCommand(command)) return false;
  const VUnicodeString name = SftpOperationName(command);
  VReportMessageParams refusal(msg::SftpCommandDenied);
  SendStatus(id, SSH_FX_PERMISSION_DENIED, refusal.With(GetUserName()).With(name));
  Log(msg::SftpCommandRefused, GetUserName(), name, path);
  return true;
}

Status SftpSubsystem::ReadAttributes(uint32_t id, SSHPacket& request, SftpAttrib& attributes) {
  if (!attributes.Decode(request)) {
    const Status failure(msg::SftpAttributesInvalid);
    SendStatus(id, failure);
    return failure;
  }
  VStringArray unknown;
  if (!attributes.ToSecurityAttributes(&unknown)) {
    const Status failure = Status::FromSystemResult(false);
    constexpr uint32_t kAccounts = sftp_attr::kOwnerGroup | sftp_attr::kAcl;
    // Decides what an unknown owner, group or ACL name does. Above version 4 the request fails. Up
    // to version 4 it fails if accounts are all that was sent; with owner and permissions, for
    // example, the mask leaves the permissions bit, so the accounts are dropped and the
    // permissions are still applied.
    if (requestVersion_ > 4 || !(attributes.flags & ~kAccounts)) {
      SendUnknownPrincipals(id, failure, unknown);
      return failure;
    }
    attributes.flags &= ~kAccounts;  // the other attributes are still set
  }
  for (const SftpExtendedPair& pair : attributes.extended) ReadExtensionPair(pair.name, pair.data);
  attributes.extended.clear();  // they say nothing about the file
  // The flag has to go along with the list, since callers take nonzero flags to mean that there is
  // something to set. AnswerCopyFile, for one, then demands the right to SETSTAT; a block of
  // nothing but extension pairs ends with flags 0 and doesn't need it.
  attributes.flags &= ~sftp_attr::kExtended;
  return {};
}

// Extension pairs inside INIT or an attribute block are informational: they get no reply.
void SftpSubsystem::ReadExtensionPair(const VString& name, SSHPacket::Bytes data) {
  if (name != "vendor-id") return;
  SSHPacket fields = SSHPacket::View(data);
  // Without this, a malformed vendor-id would throw up to OnPacket and fail the whole request with
  // BAD_MESSAGE, though the pair is just information.
  const SSHPacketNoThrowScope noThrow(fields);
  LogVendor(fields);
}

// ---- Replies. ----

SSHPacketPointer SftpSubsystem::MakeReply(uint8_t number, uint32_t id, size_t capacity) const {
  // A lower bound for the buffer: the default capacity of 0 gives 128 bytes, and 1000 gives 1000.
  constexpr size_t kUsualSize = 128;
  return BeginReply(MakeObject<SSHPacket>(std::max(capacity, kUsualSize)), number, id);
}

// Writes the 9 bytes that start a reply: 4 for the length, 1 for the type and 4 for the id. A DATA
// reply adds 4 for its data length, which makes the 13 of kDataHeadSize.
SSHPacketPointer SftpSubsystem::BeginReply(SSHPacketPointer reply, uint8_t number, uint32_t id) {
  reply->PutUInt32(0);  // the length, once it is known
  reply->PutByte(number);
  reply->PutUInt32(id);
  return reply;
}

void SftpSubsystem::SendStatus(uint32_t id, const Status& status) {
  // Goes by requestVersion_, so a "partial-v6" client gets the codes of version 6 even though the
  // reply's layout follows version_.
  const uint32_t code = GetSftpStatusCode(status.GetId(), requestVersion_);
  // Some clients recognise a missing file, or the missing folder of a new one, only by this text.
  static const VReportMessageParams missing(msg::SftpNoSuchFile);
  if (code == SSH_FX_NO_SUCH_FILE) return SendStatus(id, code, missing);
  if (!status) return SendStatus(id, code, status.GetReport());
  // Each write of an upload gets this answer, so its text is made only once.
  static const VReportMessageParams success(msg::SftpSuccess);
  SendStatus(id, code, success);
}

void SftpSubsystem::SendStatus(uint32_t id, uint32_t code, const VReportMessageParams& text) {
  const SSHPacketPointer reply = MakeReply(SSH_FXP_STATUS, id);
  reply->PutUInt32(code);
  // The text and its language tag belong to the reply from version 3 on. Below that it ends after
  // the code.
  if (version_ >= 3) {
    reply->PutUTF8String(text.GetSingleLineTextTrimmed());
    reply->PutString("en");
  }
  Send(reply);
}

void SftpSubsystem::SendBadMessage(uint32_t id) {
  const VReportMessageParams refusal = MakeMessage(msg::SftpRequestInvalid);
  LogReport(topic::kFiles, refusal);
  SendStatus(id, SSH_FX_BAD_MESSAGE, refusal);
}

void SftpSubsystem::SendUnknownPrincipals(uint32_t id, const Status& status,
                                          const VStringArray& names) {
  // UNKNOWN_PRINCIPAL doesn't exist up to version 4, so an ordinary status is sent. ReadAttributes
  // does come here in those versions, when a request sets nothing but accounts.
  if (version_ <= 4) return SendStatus(id, status);
  const SSHPacketPointer reply = MakeReply(SSH_FXP_STATUS, id);
  reply->PutUInt32(SSH_FX_UNKNOWN_PRINCIPAL);
  reply->PutUTF8String(status.GetReport().GetSingleLineTextTrimmed());
  reply->PutString("en");
  // The names follow without a count, so they must stay the last thing in the packet.
  for (const VUnicodeString& name : names) reply->PutUTF8String(name.c_str());
  Send(reply);
}

void SftpSubsystem::PutAttributes(SSHPacket& reply, const SftpAttrib& attributes) {
  // The size on disk is left out, as lftp misreads all that follows it.
  attributes.Encode(reply, ~sftp_attr::kAllocationSize);
}

void SftpSubsystem::SendAttributes(uint32_t id, const SftpAttrib& attributes) {
  const SSHPacketPointer reply = MakeReply(SSH_FXP_ATTRS, id);
  PutAttributes(*reply, attributes);
  Send(reply);
}

void SftpSubsystem::SendName(uint32_t id, const VString& name, const SftpAttrib& attributes) {
  const SSHPacketPointer reply = MakeReply(SSH_FXP_NAME, id);
  reply->PutUInt32(1);
  // The reverse of the conversion in ReadPath: handlers work with the server's form of a path, and
  // clients see theirs.
  const VString shown = PathToClient(name);
  reply->PutString(shown);
  // Up to version 3 a name is followed by a long form for display. Without it the client would
  // take the attributes for that text; here the same name fills both places.
  if (version_ <= 3) reply->PutString(shown);
  PutAttributes(*reply, attributes);
  Send(reply);
}

// ---- The log. ----

void SftpSubsystem::LogReport(int32_t topic, const VReportMessageParams& message) const {
  LogForSession(*session_, topic, message);
}

// MakeMessage picks this overload for a VString of any meaning, so texts that are no paths pass
// through PathToText too, such as the extension's name in AnswerExtended.
void SftpSubsystem::AddInsert(VReportMessageParams& report, const VString& text) {
  report.AddInsert(PathToText(text));
}

// Inserts the failure's text as a single line, so that it can stand inside another message.
void SftpSubsystem::AddInsert(VReportMessageParams& report, const Status& failure) {
  report.AddInsert(failure.GetReport().GetSingleLineTextTrimmed());
}

// The channel's beginning and end, and the table that matches replies to requests.

#include "ssh/sftp/client/SftpChannel.h"

#include <algorithm>
#include <cctype>

#include "Library/VUtils/loop/ISelector.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/ServerText.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

namespace SSH2 {

// Where a request has its type, its number and, if it names a file, the path. They follow its
// length, which QueuePacket fills in.
static constexpr size_t kTypeOffset = 4, kIdOffset = 5, kPathOffset = 9;

SftpChannel::SftpChannel(IPacketPump& pump, IDeferredProcedureDispatcher& dispatcher,
                         ISftpChannelSink& sink, SftpChannelOptions options)
    : pump_(pump),
      transport_(TransportPointer::Retain(&pump.GetTransport())),
      dispatcher_(VUnknownPointer<IDeferredProcedureDispatcher>::Retain(&dispatcher)),
      sink_(VUnknownPointer<ISftpChannelSink>::Retain(&sink)),
      options_(std::move(options)) {}

SftpChannel::~SftpChannel() = default;

// ---- Opening. ----

void SftpChannel::Start() {
  constexpr uint64_t kSmallest = 256, kLargestWindow = 1 << 30;
  constexpr uint64_t kUsualPacket = 32 << 10, kLargestPacket = 256 << 10;
  constexpr uint32_t kLongestReply = 4 * kLongestData;
  const auto choose = [&](uint64_t size, uint64_t usual, uint64_t largest) {
    return static_cast<uint32_t>(size == 0 ? usual : std::clamp(size, kSmallest, largest));
  };
  if (pump_.Has(kCrLfServer)) info_.newline = "\r\n";

  const ChannelPointer channel = CreateChannelProcessor(pump_);
  const SSHPacketPointer open =
      channel->Open("session", choose(options_.window, kLargestWindow, kLargestWindow),
                    choose(options_.maxPacket, kUsualPacket, kLargestPacket));
  if (!open) {
    return dispatcher_->QueueCall([self = SftpChannelPointer::Retain(this)] {
      self->OnOpenFailure(msg::OpenConnectFailed,
                          VReportMessageParams(msg::SftpConnectionLost).GetText(), "en");
    });
  }
  packets_ =
      MakeObject<PacketChannel>(pump_, *channel, /*closesWithExitStatus=*/false, kLongestReply);
  packets_->SetSink(this);
  channel->SendPacket(open);
}

void SftpChannel::OnOpenConfirmation() {
  IChannel* const channel = GetChannel();
  if (!channel) return;
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_CHANNEL_REQUEST);
  request->PutUInt32(channel->GetRemoteChannel());
  request->PutString("subsystem");
  request->PutBoolean(true);
  request->PutString(GetChannelType());
  channel->SendPacket(request);
}

void SftpChannel::OnOpenFailure(uint32_t message, const wchar_t* description, const char*) {
  VReportMessageParams failure(msg::SubsystemChannelNotOpened);
  failure.With(GetChannelType()).AddMessageInsert(message);
  End(failure.With(description));
}

void SftpChannel::OnRequestFailure() {
  End(VReportMessageParams(msg::SubsystemNotOpened).With(GetDescription()));
}

void SftpChannel::OnRequestSuccess() {
  if (!packets_) return;
  const auto init = MakeObject<SSHPacket>();
  init->PutUInt32(0);
  init->PutByte(SSH_FXP_INIT);
  init->PutUInt32(GetOfferedVersion());
  packets_->QueuePacket(init);
}

// ---- What else the server sends. ----

void SftpChannel::OnRequest(const char*, bool wantReply, SSHPacket&) {
  if (IChannel* const channel = GetChannel()) channel->SendFailure(wantReply);
}

void SftpChannel::OnExtendedData(uint32_t, SSHPacket::Bytes data, SSHPacket&) {
  constexpr uint8_t kFirstKept = 27, kLastKept = 126;
  VString text;
  for (const uint8_t byte : data) {
    if (text.IsEmpty() && isspace(byte)) continue;
    if (byte == '\n') text += ' ';
    if (byte >= kFirstKept && byte <= kLastKept) text += static_cast<char>(byte);
  }
  if (sink_ && !text.IsEmpty()) sink_->OnServerText(text);
}

// ---- Requests. ----

SSHPacketPointer SftpChannel::Begin(uint8_t type, size_t dataSize) {
  constexpr size_t kUsualSize = 128;
  SSHPacketPointer request = MakeObject<SSHPacket>(kUsualSize + dataSize);
  request->PutUInt32(0);
  request->PutByte(type);
  request->PutUInt32(0);
  return request;
}

bool SftpChannel::IsUntraced(uint8_t type) const {
  const bool isLookUp = type == SSH_FXP_STAT || type == SSH_FXP_LSTAT || type == SSH_FXP_REALPATH;
  return isLookUp && !options_.tracesLookUps;
}

void SftpChannel::Send(const SSHPacketPointer& request, uint8_t replyType, ReplySink sink,
                       IQueueProgress* progress) {
  if (!packets_ || !request) {
    const uint32_t code = packets_ ? SSH_FX_OP_UNSUPPORTED : SSH_FX_CONNECTION_LOST;
    return dispatcher_->QueueCall(
        [code, sink = std::move(sink)] { sink(SftpStatusToReport(code), nullptr); });
  }
  if (!HasOutstandingRequests()) sink_->OnIdleEnded();
  if (freeIds_.empty()) {
    freeIds_.push_back(static_cast<uint32_t>(requests_.size()));
    requests_.emplace_back();
  }
  const uint32_t id = freeIds_.back();
  freeIds_.pop_back();
  const uint8_t type = request->GetView()[kTypeOffset];
  requests_[id] = {type, replyType, std::move(sink), {}};
  if (IsUntraced(type)) {
    SSHPacket::View(request->GetView().subspan(kPathOffset)).GetString(requests_[id].untraced);
  }
  request->PutUInt32At(kIdOffset, id);
  packets_->QueuePacket(request, progress);
}

// ---- Replies. ----

void SftpChannel::OnPacket(SSHPacket& record) {
  if (!packets_) return;
  const auto self = SftpChannelPointer::Retain(this);
  try {
    uint8_t type;
    uint32_t id;
    record.Skip(kTypeOffset);
    record.GetByte(&type);
    if (type == SSH_FXP_VERSION) return OnVersion(record);
    record.GetUInt32(&id);
    Dispatch(type, id, record);
  } catch (const SSHPacketError&) {
    End(VReportMessageParams(msg::SftpReplyMalformed));
  }
}

static bool IsReply(uint8_t type) {
  return (type >= SSH_FXP_STATUS && type <= SSH_FXP_ATTRS) || type == SSH_FXP_EXTENDED_REPLY;
}

void SftpChannel::Dispatch(uint8_t type, uint32_t id, SSHPacket& reply) {
  if (id >= requests_.size() || !requests_[id].sink) {
    return End(VReportMessageParams(msg::SftpReplyIdInvalid));
  }
  if (!IsReply(type)) {
    return End(VReportMessageParams(msg::SftpReplyTypeInvalid).With(std::to_string(type)));
  }
  if (type != SSH_FXP_STATUS && type != requests_[id].replyType) {
    return pump_.Trace(kLevelEvents,
                       L"Discarding packet of type %1; not appropriate for request %2.",
                       GetSftpPacketName(type), GetSftpPacketName(requests_[id].type));
  }

  const Request request = std::exchange(requests_[id], {});
  freeIds_.push_back(id);
  ++replies_;
  try {
    if (type == SSH_FXP_STATUS) return request.sink(ReadStatus(request, reply), nullptr);
    if (type == SSH_FXP_EXTENDED_REPLY) pump_.Trace(kLevelServices, L"RECV : extended reply");
    request.sink(SftpReport(), &reply);
  } catch (const SSHPacketError&) {
    request.sink(SftpReport(msg::SftpReplyMalformed), nullptr);
    throw;
  }
}

SftpReport SftpChannel::ReadStatus(const Request& request, SSHPacket& reply) {
  uint32_t code;
  reply.GetUInt32(&code);
  if (code == SSH_FX_OK && request.type == SSH_FXP_WRITE) return SftpReport();

  // Servers before version 3 send no text, nor do some later ones.
  VUnicodeString text;
  if (reply.GetRemaining() > 0) reply.GetUTF8String(text, /*sanitize=*/true);
  if (!request.untraced.IsEmpty()) {
    pump_.Trace(kLevelServices, L"SEND : %1 %2", GetSftpPacketName(request.type),
                DecodeServerText(request.untraced));
  }
  pump_.Trace(kLevelServices, L"RECV : Status %1!u!, Text: %2!ls!", code, text);
  if (code == SSH_FX_OK && request.replyType == SSH_FXP_NAME && request.type == SSH_FXP_EXTENDED) {
    return SftpStatusToReport(SSH_FX_FAILURE, L"Unexpected Success.");
  }
  const bool needsData =
      request.replyType != SSH_FXP_STATUS && request.replyType != SSH_FXP_EXTENDED_REPLY;
  if (code == SSH_FX_OK && needsData) code = SSH_FX_FAILURE;
  return SftpStatusToReport(code, text.IsEmpty() ? nullptr : text.c_str());
}

// ---- The end. ----

void SftpChannel::OnClose(const IReportMessageParams& reason) {
  if (reason.GetMessageId() != 0) return End(reason.GetImplementation());
  End(VReportMessageParams(msg::SftpClosedByServer).With(GetDescription()));
}

// Doesn't wait for the server to confirm the close, which it may never do.
void SftpChannel::End(const VReportMessageParams& error) {
  const auto sink = std::move(sink_);
  if (!sink) return;
  const auto self = SftpChannelPointer::Retain(this);
  if (IChannel* const channel = GetChannel()) channel->SendEof();
  if (const auto packets = std::move(packets_)) packets->Close(/*sendExitStatus=*/false);

  freeIds_.clear();
  for (const Request& request : std::exchange(requests_, {})) {
    if (request.sink) request.sink(SftpStatusToReport(SSH_FX_CONNECTION_LOST), nullptr);
  }
  sink->OnChannelClosed(error);
}

}  // namespace SSH2

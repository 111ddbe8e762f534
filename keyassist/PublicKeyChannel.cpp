#include "keyassist/PublicKeyChannel.h"

#include "Library/VUtils/log/VersionText.h"
#include "keyassist/KeyassistMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/ServerText.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/keys/KeyStore.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr std::string_view kOwnName = "publickey@" VENDOR_DOMAIN,
                                  kStandardName = "publickey";
static constexpr uint32_t kVersion = 2;
static constexpr uint32_t kWindow = 8192, kMaxPacket = 2048;

static SSHPacketPointer MakeRequest(std::string_view name) {
  SSHPacketPointer request = MakeObject<SSHPacket>();
  request->PutUInt32(0);  // room for the length
  request->PutString(name);
  return request;
}

static void PutKey(SSHPacket& request, const PublicKey& key) {
  SSHPacket blob;
  key.GetBlob(blob);
  request.PutString(key.GetAlgorithmName());
  request.PutPacket(blob);
}

static VReportMessageParams FormatPublicKeyStatus(uint32_t code,
                                                  const VUnicodeString& description) {
  static constexpr uint32_t kByCode[] = {0,
                                         msg::ServerDeniedKeyAccess,
                                         msg::ServerKeyStorageExceeded,
                                         msg::ServerLacksKeyFeature,
                                         msg::KeyNotOnServer,
                                         msg::ServerLacksKeyType};
  if (code < std::size(kByCode)) return VReportMessageParams(kByCode[code]);
  return VReportMessageParams(msg::ServerKeyOperationFailed)
      .With(description.IsEmpty() ? L"No further information available from server."
                                  : description.c_str());
}

std::deque<std::unique_ptr<PublicKey>> LoadPublicKeys(const VUnicodeString& name,
                                                      VReportMessageParams& error) {
  std::deque<std::unique_ptr<PublicKey>> keys;
  const auto fail = [&](const VReportMessageParams& cause) {
    error = VReportMessageParams(msg::KeyToSendNotLoaded).With(name).With(cause.GetTextTrimmed());
  };
  VReportMessageParams cause;
  const KeyStorePointer store = OpenKeyStore(name.c_str(), cause);
  if (!store) {
    fail(cause);
    return keys;
  }
  while (store->MoveNext()) {
    auto key = store->GetKey();
    if (key) {
      keys.push_back(std::move(key));
    } else {
      fail(store->GetLastError());
    }
  }
  if (keys.empty()) error = VReportMessageParams(msg::KeyToSendInvalid).With(name);
  return keys;
}

PublicKeyChannel::PublicKeyChannel(IPacketPump& pump, IPublicKeyChannelSink* sink)
    : pump_(pump),
      sink_(VUnknownPointer<IPublicKeyChannelSink>::Retain(sink)),
      subsystem_(kOwnName) {}

// ---- Opening. ----

void PublicKeyChannel::Open() {
  pump_.Trace(kLevelEvents, L"SEND: CHANNEL_OPEN[session, public-key subsystem]");
  const ChannelPointer channel = CreateChannelProcessor(pump_);
  channel_ = MakeObject<PacketChannel>(pump_, *channel, /*closesWithExitStatus=*/false);
  channel_->SetSink(this);
  const SSHPacketPointer open = channel->Open("session", kWindow, kMaxPacket);
  if (open) return channel->SendPacket(open);
  if (channel->IsOpen()) return;  // the session of SSH-1 needs no message
  channel->Close(/*detach=*/true, /*sendExitStatus=*/false);
  End(VReportMessageParams(msg::ConnectionClosing));
}

void PublicKeyChannel::OnOpenFailure(uint32_t message, const wchar_t* description, const char*) {
  VReportMessageParams failure(msg::SubsystemChannelNotOpened);
  failure.With(std::string(subsystem_)).AddMessageInsert(message);
  End(failure.With(description));
}

void PublicKeyChannel::SendSubsystemRequest() {
  IChannel* channel = channel_ ? channel_->GetChannel() : nullptr;
  if (!channel) return;
  pump_.Trace(kLevelEvents, L"SEND: Request %1!hs! subsystem", subsystem_.data());
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_CHANNEL_REQUEST);
  request->PutUInt32(channel->GetRemoteChannel());
  request->PutString("subsystem");
  request->PutBoolean(true);
  request->PutString(subsystem_);
  channel->SendPacket(request);
}

void PublicKeyChannel::OnRequestFailure() {
  if (std::exchange(subsystem_, kStandardName) == kStandardName) {
    return End(VReportMessageParams(msg::SubsystemNotOpened).With(GetDescription()));
  }
  pump_.Trace(kLevelEvents, L"RECV: subsystem request for %1 failed", kOwnName.data());
  SendSubsystemRequest();
}

void PublicKeyChannel::OnRequestSuccess() {
  pump_.Trace(kLevelEvents, L"RECV: public-key subsystem is running");
  const SSHPacketPointer request = MakeRequest("version");
  request->PutUInt32(kVersion);
  Send(request);
}

void PublicKeyChannel::OnRequest(const char*, bool wantReply, SSHPacket&) {
  if (IChannel* channel = channel_ ? channel_->GetChannel() : nullptr) {
    channel->SendFailure(wantReply);
  }
}

// ---- Requests. ----

void PublicKeyChannel::Send(const SSHPacketPointer& request) {
  if (channel_) channel_->QueuePacket(request);
}

void PublicKeyChannel::List() {
  Send(MakeRequest("list"));
}

void PublicKeyChannel::Add(const PublicKey& key) {
  VUnicodeString comment;
  key.GetAttribute(L"Comment", comment);
  const SSHPacketPointer request = MakeRequest("add");
  if (version_ == 1) request->PutUTF8String(comment.c_str());
  PutKey(*request, key);
  if (version_ != 1) {
    request->PutBoolean(false);  // overwrite
    request->PutUInt32(1);       // attributes
    request->PutString("comment");
    request->PutUTF8String(comment.c_str());
    request->PutBoolean(false);  // critical
  }
  Send(request);
}

void PublicKeyChannel::Remove(const PublicKey& key) {
  const SSHPacketPointer request = MakeRequest("remove");
  PutKey(*request, key);
  Send(request);
}

// ---- Replies. ----

void PublicKeyChannel::OnPacket(SSHPacket& reply) {
  if (!sink_) return;
  const auto self = VUnknownPointer<PublicKeyChannel>::Retain(this);
  try {
    VString name;
    reply.Skip(sizeof(uint32_t));
    reply.GetString(name);
    if (name == "status") return OnStatus(reply);
    if (name == "publickey") return OnKey(reply);
    if (name == "version") return OnVersion(reply);
    FailProtocol(VReportMessageParams(msg::KeyReplyUnknown).With(MakePrintable(name)));
  } catch (const SSHPacketError&) {
    FailProtocol(VReportMessageParams(msg::PacketInvalid));
  }
}

void PublicKeyChannel::OnVersion(SSHPacket& reply) {
  if (version_ != 0) throw SSHPacketError();
  reply.GetUInt32(&version_);
  pump_.Trace(kLevelEvents, L"RECV: public-key subsystem, version handshake complete: %1!u!",
              version_);
  if (version_ != 0) return sink_->OnReady();
  FailProtocol(VReportMessageParams(msg::KeyProtocolVersionInvalid).With("0"));
}

void PublicKeyChannel::OnStatus(SSHPacket& reply) {
  uint32_t code;
  reply.GetUInt32(&code);
  const VUnicodeString description = ReadServerText(reply);
  VString language;
  reply.GetString(language);
  sink_->OnStatus(FormatPublicKeyStatus(code, description));
}

void PublicKeyChannel::OnKey(SSHPacket& reply) {
  VUnicodeString comment;
  if (version_ == 1) comment = ReadServerText(reply);
  VString algorithm;
  SSHPacket::Bytes bytes;
  reply.GetString(algorithm);
  reply.GetStringInPlace(&bytes);
  uint32_t attributes = 0;
  if (version_ != 1) reply.GetUInt32(&attributes);

  auto key = CreatePublicKey(algorithm.c_str());
  if (!key) return sink_->OnUnsupportedKeyType(MakePrintable(algorithm));
  SSHPacket blob = SSHPacket::View(bytes);
  if (!key->ImportBlob(blob)) throw SSHPacketError();
  for (; attributes > 0; --attributes) {
    VString name;
    reply.GetString(name);
    const VUnicodeString value = ReadServerText(reply);
    if (name == "comment") comment = value;
  }
  if (!comment.IsEmpty()) key->SetAttribute(L"Comment", comment.c_str());
  sink_->OnPublicKey(std::move(key));
}

void PublicKeyChannel::OnExtendedData(uint32_t, SSHPacket::Bytes data, SSHPacket&) {
  VString line;
  for (const uint8_t byte : data) {
    const char c = byte == '\n' ? ' ' : static_cast<char>(byte);
    if (c >= ' ' && c <= '~') line += c;
  }
  line.TrimLeft();
  if (sink_ && !line.IsEmpty()) sink_->OnServerText(line);
}

// ---- The end. ----

void PublicKeyChannel::Close() {
  if (channel_) channel_->Close(/*sendExitStatus=*/false);
}

void PublicKeyChannel::FailProtocol(const VReportMessageParams& detail) {
  End(VReportMessageParams(msg::ChannelProtocolError)
          .With(GetDescription())
          .With(detail.GetText()));
}

void PublicKeyChannel::OnClose(const IReportMessageParams& reason) {
  pump_.Trace(kLevelEvents, L"RECV: CHANNEL_CLOSE[public-key subsystem]");
  End(reason.GetImplementation());
}

// The sink doesn't wait for the server's half of the close, which may never come.
void PublicKeyChannel::End(const VReportMessageParams& reason) {
  const auto self = VUnknownPointer<PublicKeyChannel>::Retain(this);
  const auto sink = std::move(sink_);
  if (const auto channel = std::move(channel_)) channel->Close(/*sendExitStatus=*/false);
  if (sink) sink->OnClosed(reason);
}

}  // namespace SSH2

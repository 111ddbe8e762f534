#include <netinet/in.h>
#include <netinet/tcp.h>
#include <string.h>

#include <algorithm>
#include <string>

#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/PacketTrace.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "ssh/transport/Transport.h"

// What the transport does with the messages that the peer sends.

namespace SSH2 {

using enum TransportState;

const Transport::MessageHandler Transport::kMessageHandlers[] = {
    {SSH_MSG_DISCONNECT, Allowed::Always, &Transport::OnDisconnectMessage},
    {SSH_MSG_IGNORE, Allowed::NotInStrictKex, &Transport::OnIgnore},
    {SSH_MSG_UNIMPLEMENTED, Allowed::Always, &Transport::OnUnimplemented},
    {SSH_MSG_DEBUG, Allowed::NotInStrictKex, &Transport::OnDebugMessage},
    {SSH_MSG_SERVICE_REQUEST, Allowed::UnderKeys, &Transport::OnServiceRequest},
    {SSH_MSG_SERVICE_ACCEPT, Allowed::UnderKeys, &Transport::OnServiceAccept},
    {SSH_MSG_EXT_INFO, Allowed::UnderKeys, &Transport::OnExtInfo},
    {SSH_MSG_KEXINIT, Allowed::Always, &Transport::OnKexInit},
    {SSH_MSG_NEWKEYS, Allowed::Always, &Transport::OnNewKeys},
};

void Transport::Dispatch(std::span<uint8_t> payload) {
  SSHPacket packet = SSHPacket::View(payload);
  TracePayload(payload, ChannelData::Hide, kLevelPackets, L"[RECV] : \r\n", *this,
               reader_.GetHeader());
  const uint8_t number = packet.GetMessageNumber();
  const bool holdsSecret =
      number == SSH_MSG_USERAUTH_REQUEST || number == SSH_MSG_USERAUTH_INFO_RESPONSE;
  if (holdsSecret) packet.SetSensitive();
  isDispatching_ = true;
  try {
    packet.Skip(1);
    Handle(packet);
  } catch (const SSHPacketError&) {
    OnInvalidPacket(packet);
  }
  isDispatching_ = false;
  if (holdsSecret) explicit_bzero(payload.data(), payload.size());
}

void Transport::Handle(SSHPacket& packet) {
  const uint8_t number = packet.GetMessageNumber();
  const auto* known = std::ranges::find(kMessageHandlers, number, &MessageHandler::number);
  const bool isKnown = known != std::end(kMessageHandlers);
  const Allowed allowed = number >= kFirstServiceMessage ? Allowed::UnderKeys
                          : isKnown                      ? known->allowed
                                                         : Allowed::Always;
  if (allowed == Allowed::UnderKeys && !kex_.HasPeerKeys()) {
    return kex_.IsStrict() ? OnStrictKexViolation(packet) : OnInvalidPacket(packet);
  }
  if (allowed == Allowed::NotInStrictKex && IsInStrictKex()) return OnStrictKexViolation(packet);

  const bool isKex = number >= SSH_MSG_KEXINIT && number < kFirstServiceMessage;
  if (!isKex) lastActivity_ = VGetMonotonicTime();
  if (isKnown) return (this->*known->handle)(packet);

  const auto service = service_;
  const bool isTaken = number >= kFirstServiceMessage
                           ? service && service->OnPacket(packet)
                           : number >= kFirstKexMessage && kex_.OnMethodPacket(packet);
  if (!isTaken) OnUnknownMessage(packet);
}

bool Transport::IsInStrictKex() const {
  return kex_.IsStrict() && state_ != Connection && !kex_.IsFirstExchangeDone();
}

void Transport::OnUnknownMessage(SSHPacket& packet) {
  const SSHPacketPointer answer = SSHPacket::Message(SSH_MSG_UNIMPLEMENTED);
  answer->PutUInt32(reader_.GetSequence());
  SendPacket(answer);
  if (kex_.IsStrict() && state_ != Connection) OnStrictKexViolation(packet);
}

void Transport::OnInvalidPacket(const SSHPacket& packet) {
  Disconnect(DisconnectReason::ProtocolError, VReportMessageParams(msg::PacketInvalid));
  TracePayload(packet.GetView(), ChannelData::Hide, kLevelEvents, nullptr, *this,
               reader_.GetHeader());
}

void Transport::OnStrictKexViolation(const SSHPacket& packet) {
  Disconnect(DisconnectReason::ProtocolError, VReportMessageParams(msg::StrictKexViolation));
  TracePayload(packet.GetView(), ChannelData::Hide, kLevelEvents, nullptr, *this,
               reader_.GetHeader());
}

// ---- The messages. ----

void Transport::OnDisconnectMessage(SSHPacket& packet) {
  static constexpr uint32_t kReasons[] = {
      msg::DisconnectUnknownCode,
      msg::DisconnectHostNotAllowed,
      msg::DisconnectProtocolError,
      msg::DisconnectKeyExchangeFailed,
      msg::DisconnectHostAuthenticationFailed,
      msg::DisconnectMacError,
      msg::DisconnectCompressionError,
      msg::DisconnectServiceNotAvailable,
      msg::DisconnectVersionNotSupported,
      msg::DisconnectHostKeyNotVerifiable,
      msg::DisconnectConnectionLost,
      msg::DisconnectByApplication,
      msg::DisconnectTooManyConnections,
      msg::DisconnectAuthCancelled,
      msg::DisconnectNoMoreAuthMethods,
      msg::DisconnectIllegalUserName,
  };
  ChangeState(Closing);
  uint32_t reason;
  VUnicodeString description;
  VString language;
  {
    const SSHPacketNoThrowScope noThrow(packet);
    if (!packet.GetUInt32(&reason) || !packet.GetUTF8String(description, /*sanitize=*/true) ||
        !packet.GetString(language)) {
      reason = static_cast<uint32_t>(DisconnectReason::ProtocolError);
      description.Empty();
      language.Empty();
    }
  }
  VReportMessageParams message(reason < std::size(kReasons) ? kReasons[reason]
                                                            : msg::DisconnectUnknownCode);
  message.With(description.Left(kLongestShownText)).With(MakePrintable(language));
  message.AddFormattedInsert(L"%1!u!", reason);
  Trace(kLevelEvents, L"RECV: Disconnect packet (reason: %1!d!: %2)", reason, message.GetText());

  NoteEnd(CloseInitiator::Peer, message);
  if (message == msg::DisconnectProtocolError &&
      description.find(L"Change of username or service not allowed") != VUnicodeString::npos) {
    closeFlags_ |= kCloseChangeNotAllowed;
  }
  CloseTransport(false);
}

void Transport::OnIgnore(SSHPacket&) {
  Trace(kLevelKeepAlives, L"RECV: SSH_MSG_IGNORE");
}

void Transport::OnUnimplemented(SSHPacket& packet) {
  Trace(kLevelEvents, L"RECV: SSH_MSG_UNIMPLEMENTED");
  uint32_t sequence;
  packet.GetUInt32(&sequence);
  VReportMessageParams message(msg::PacketUnimplementedByPeer);
  message.AddFormattedInsert(L"%1!u!", sequence);
  Disconnect(DisconnectReason::ProtocolError, message);
}

void Transport::OnDebugMessage(SSHPacket& packet) {
  bool alwaysDisplay;
  VUnicodeString text;
  packet.GetBoolean(&alwaysDisplay);
  if (!packet.GetUTF8String(text, /*sanitize=*/true)) return OnInvalidPacket(packet);

  std::wstring shown(text);
  std::erase_if(shown, [](wchar_t c) { return c <= 26 || (c >= 127 && c <= 255); });
  const uint32_t flags = alwaysDisplay ? kAlwaysDisplay : kFromPeer;
  const auto sink = sink_;
  if (!sink || sink->OnDebugText(shown.c_str(), kLevelEvents, flags)) return;
  sink->OnReportMessage(VReportMessageParams(msg::PeerDebugText).With(shown), kLevelEvents, flags);
}

void Transport::OnServiceRequest(SSHPacket& packet) {
  VString name;
  packet.GetString(name);
  const VString shown = MakePrintable(name);
  Trace(kLevelEvents, L"RECV: SERVICE_REQUEST[%1!hs!]", shown);
  // Every other service is started by the log-in.
  const bool isForLogIn = IsServer() && name == "ssh-userauth";
  // Some clients ask again before each method that they try.
  const bool isRepeated = isForLogIn && isLoggingIn_;
  if (service_ && !isRepeated) {
    return Disconnect(DisconnectReason::ServiceNotAvailable,
                      VReportMessageParams(msg::ServiceAlreadyRunning).With(shown));
  }
  if (isForLogIn && !isRepeated) service_ = CreateService(name);
  const auto service = service_;
  if (!service) {
    return Disconnect(DisconnectReason::ServiceNotAvailable,
                      VReportMessageParams(msg::ServiceNotAvailable).With(shown));
  }

  Trace(kLevelEvents, L"SEND: SERVICE_ACCEPT[%1!hs!]", name);
  const SSHPacketPointer accept = SSHPacket::Message(SSH_MSG_SERVICE_ACCEPT);
  if (SendsNameInServiceAccept()) accept->PutString(name);
  SendPacket(accept);
  if (isRepeated) return;
  isLoggingIn_ = true;
  service->Start();
}

void Transport::OnServiceAccept(SSHPacket& packet) {
  VString name("ssh-userauth");  // some servers leave it out
  {
    const SSHPacketNoThrowScope noThrow(packet);
    packet.GetString(name);
  }
  VUnknownPointer<Service> service;
  if (!service_ && AcceptsServiceAccept(name)) service = CreateService(name);
  const VString shown = MakePrintable(name);
  Trace(kLevelEvents, L"RECV: SERVICE_ACCEPT[%1!hs!] -- %2", shown, service ? L"OK" : L"ERROR");
  if (!service) {
    return Disconnect(DisconnectReason::ServiceNotAvailable,
                      VReportMessageParams(msg::ServiceAcceptUnexpected).With(shown));
  }
  service_ = service;
  service->Start();
}

VUnknownPointer<Service> Transport::CreateService(const VString& name) {
  if (services_.empty() && IsServer()) return CreateGlobalService(name.c_str(), *this);
  const auto found = services_.find(name);
  if (found == services_.end() || !found->second) {
    Trace(kLevelServices, L"Failed to find %1!hs! in transport specific service map", name);
    return {};
  }
  Trace(kLevelServices, L"Creating service through transport specific service map for %1!hs!",
        name);
  return found->second(*this);
}

void Transport::OnExtInfo(SSHPacket& packet) {
  Trace(kLevelEvents, L"RECV : SSH_MSG_EXT_INFO");
  const SSHPacketNoThrowScope noThrow(packet);
  uint32_t count = 0;
  packet.GetUInt32(&count);
  VString name, value;
  for (; count > 0 && packet.GetString(name) && packet.GetString(value); --count) {
    Trace(kLevelEvents, L"RECV : Extension name = %1!hs!", MakePrintable(name));
    Trace(kLevelEvents, L"RECV : Extension value = %1!hs!", MakePrintable(value));
    if (name != "server-sig-algs") continue;
    serverSigAlgs_ = value;
    if (HasAlgorithm(value, "x509v3-rsa2048-sha256")) {
      capabilities_ |= CapabilityWord(Capability::X509RsaSha256);
    }
  }
}

void Transport::OnKexInit(SSHPacket& packet) {
  kex_.OnKexInit(packet, reader_.GetSequence());
  SendTcpAcknowledgement();
}

void Transport::OnNewKeys(SSHPacket&) {
  kex_.OnNewKeys();
  SendTcpAcknowledgement();
}

// For a message that gets no answer: the peer's system may hold back its next small packet until
// this one is acknowledged, which our system would do 40 ms later.
void Transport::SendTcpAcknowledgement() {
  const int on = 1;
  if (socket_) socket_->SetOption(TCP_QUICKACK, &on, sizeof on, IPPROTO_TCP);
}

// ---- What the owner sends. ----

void Transport::SendIgnore(size_t size) {
  if (kex_.IsStrict() && state_ != Connection) return;
  Trace(kLevelKeepAlives, L"SEND: SSH_MSG_IGNORE");
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_IGNORE);
  packet->PutUInt32(static_cast<uint32_t>(size));
  if (packet->PutRandomBytes(size)) SendPacket(packet);
}

void Transport::SendDebug(bool alwaysDisplay, const wchar_t* message, const char* language) {
  if (kex_.IsStrict() && state_ != Connection) return;
  Trace(kLevelEvents, L"SEND: SSH_MSG_DEBUG");
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_DEBUG);
  packet->PutBoolean(alwaysDisplay);
  packet->PutUTF8String(message);
  packet->PutString(language);
  SendPacket(packet);
}

void Transport::SendRequestSuccess() {
  SendPacket(SSHPacket::Message(SSH_MSG_REQUEST_SUCCESS));
}

void Transport::SendRequestFailure() {
  SendPacket(SSHPacket::Message(SSH_MSG_REQUEST_FAILURE));
}

}  // namespace SSH2

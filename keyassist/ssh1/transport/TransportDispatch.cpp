// What the transport does with the messages that the server sends.

#include <algorithm>

#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "keyassist/ssh1/transport/Transport.h"
#include "ssh/client/ServerText.h"
#include "ssh/packet/PacketTrace.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

const Transport::MessageHandler Transport::kMessageHandlers[] = {
    {SSH_MSG_DISCONNECT, &Transport::OnDisconnectMessage},
    {SSH_SMSG_PUBLIC_KEY, &Transport::OnPublicKey},
    {SSH_SMSG_AUTH_RSA_CHALLENGE, &Transport::OnFailure},
    {SSH_SMSG_SUCCESS, &Transport::OnSuccess},
    {SSH_SMSG_FAILURE, &Transport::OnFailure},
    {SSH_MSG_IGNORE, &Transport::OnIgnore},
    {SSH_MSG_DEBUG, &Transport::OnDebugMessage},
};

void Transport::Dispatch(SSHPacket::Bytes payload) {
  TracePayload(payload, ChannelData::Hide, kLevelPackets, L"[RECV] : \r\n", *this, {});
  SSHPacket packet = SSHPacket::View(payload);
  const auto* known = std::ranges::find(kMessageHandlers, Message{packet.GetMessageNumber()},
                                        &MessageHandler::number);
  const auto handle =
      known != std::end(kMessageHandlers) ? known->handle : &Transport::PassToService;
  try {
    packet.Skip(1);
    if (!(this->*handle)(packet)) OnInvalidPacket(packet);
  } catch (const SSHPacketError&) {
    OnInvalidPacket(packet);
  }
}

void Transport::OnInvalidPacket(const SSHPacket& packet) {
  TracePayload(packet.GetView(), ChannelData::Hide, kLevelEvents, nullptr, *this, {});
  Fail(VReportMessageParams(msg::PacketInvalid));
}

bool Transport::PassToService(SSHPacket& packet) {
  const auto service = service_;
  return service && service->OnPacket(packet);
}

void Transport::SetService(Service* service) {
  if (state_ == State::Closed) return;
  service_ = service;
  service->Start();
}

// ---- The key exchange. ----

bool Transport::OnPublicKey(SSHPacket& packet) {
  if (state_ != State::ExpectServerKey || keyStep_ != KeyStep::AwaitServerKeys) return false;
  Trace(kLevelEvents, L"RECV : Server's public key");
  if (!exchange_.ReadServerKeys(packet, config_->GetAlgorithmLists().ciphers, *this)) {
    Fail(exchange_.GetLastError());
    return true;
  }
  keyStep_ = KeyStep::VerifyHostKey;
  GetRemoteAddress(host_.address.Receive());
  const auto client = clientObject_;
  auto* verifier = dynamic_cast<IHostKeyVerifier*>(client.Get());
  if (verifier) {
    verifier->VerifyHostKey(exchange_.GetHostKey(), host_, this);
  } else {
    RejectHostKey();
  }
  return true;
}

void Transport::RejectHostKey() {
  if (keyStep_ == KeyStep::VerifyHostKey) Fail(VReportMessageParams(msg::HostKeyRejectedByUser));
}

void Transport::ContinueKeyExchange() {
  if (state_ != State::ExpectServerKey || keyStep_ != KeyStep::VerifyHostKey) return;
  const SSHPacketPointer message = exchange_.MakeSessionKeyMessage();
  if (!message) return Fail(exchange_.GetLastError());
  keyStep_ = KeyStep::SessionKeyQueued;
  reader_.SetCipher(exchange_.TakeReceiveCipher());
  Trace(kLevelEvents, L"SEND : SSH_MSG_SESSION_KEY");
  SendPacket(message);
}

// The server's first success message answers the session key. An earlier one is refused: it would
// start the log-in in clear, before the server's host key was checked.
bool Transport::OnSuccess(SSHPacket& packet) {
  if (service_) return PassToService(packet);
  if (keyStep_ != KeyStep::SessionKeySent) return false;
  if (!ChangeState(State::Connection)) return true;
  const auto logIn = createLogIn_(*this);
  if (logIn) {
    SetService(logIn.Get());
  } else {
    Fail(VReportMessageParams(msg::InterfaceMissing).With("IAuthenticatorUI"));
  }
  return true;
}

// Also for an RSA challenge: before the log-in, either ends the connection.
bool Transport::OnFailure(SSHPacket& packet) {
  if (service_) return PassToService(packet);
  Fail(VReportMessageParams(msg::Ssh1GeneralFailure)
           .With("Received general failure from SSH1 server."));
  return true;
}

// ---- At any time. ----

bool Transport::OnDisconnectMessage(SSHPacket& packet) {
  ChangeState(State::Closing);
  const SSHPacketNoThrowScope noThrow(packet);
  VString text;
  VReportMessageParams reason(packet.GetString(text) ? msg::Ssh1ServerDisconnected
                                                     : msg::DisconnectProtocolError);
  reason.With(DecodeServerText(text));
  Trace(kLevelEvents, L"RECV: Disconnect packet (reason: %1", reason.GetSingleLineText());
  NoteEnd(CloseInitiator::Peer, reason);
  CloseTransport();
  return true;
}

bool Transport::OnIgnore(SSHPacket&) {
  Trace(kLevelKeepAlives, L"RECV: SSH_MSG_IGNORE");
  return true;
}

bool Transport::OnDebugMessage(SSHPacket& packet) {
  SSHPacket::Bytes bytes;
  packet.GetStringInPlace(&bytes);
  std::string text(AsText(bytes));
  std::erase_if(text, [](char c) { return c < ' ' || c > '~'; });
  const auto sink = sink_;
  sink->OnReportMessage(VReportMessageParams(msg::PeerDebugText).With(text), kLevelAlways,
                        kFromPeer);
  return true;
}

}  // namespace SSH1

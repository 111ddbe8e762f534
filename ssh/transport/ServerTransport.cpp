#include "ssh/transport/ServerTransport.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/transport/HostKeys.h"

namespace SSH2 {

TransportPointer CreateServerTransport(bool loopCheck) {
  return MakeObject<ServerTransport>(loopCheck);
}

void ServerTransport::Start(ISocket* socket, ITransportSink* sink, ITransportConfig* config) {
  Initialize(socket, sink, config);
  StartConnection();
}

// What the loaded keys can do and the configuration allows, in the order of the keys.
VString ServerTransport::GetHostKeyList() {
  VArray<VString> available, allowed;
  for (const auto& key : GetHostKeys()) {
    VArray<VString> names;
    VSplitString(key->GetSignatureAlgorithms(GetConfig()->IsSshRsaAllowed()).c_str(), names, ',');
    for (const VString& name : names) available.Add(name);
  }
  const VString configured = GetConfig()->GetHostKeyAlgorithms();
  for (const VString& name : available) {
    if (configured.IsEmpty() || HasAlgorithm(configured, name)) allowed.Add(name);
  }
  if (!allowed.IsEmpty()) return VJoinStrings(allowed, ",");
  if (GetKex().AllowsNullHostKey()) return "null";

  if (!configured.IsEmpty()) {
    VReportMessageParams mismatch(msg::HostKeysMatchNoAlgorithm);
    mismatch.With(configured).With(VJoinStrings(available, ","));
    GetSink()->OnReportMessage(mismatch, kLevelEvents, kTraceError);
  }
  return {};
}

// Some clients choose their signature algorithm before they would see a later EXT_INFO.
void ServerTransport::OnFirstKeysSent() {
  if (HasAlgorithm(GetKex().GetPeerProposal().kexMethods, kExtInfoClient)) SendExtInfo();
}

void ServerTransport::SendExtInfo() {
  const VString algorithms = GetConfig()->GetServerSigAlgs();
  Trace(kLevelEvents, L"SEND : SSH_MSG_EXT_INFO");
  Trace(kLevelDetails, L"SEND : server-sig-algs: %1!hs!", algorithms);
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_EXT_INFO);
  packet->PutUInt32(1);
  packet->PutString("server-sig-algs");
  packet->PutString(algorithms);
  GetKex().QueueTransportPacket(packet);
}

// A client that reads nothing would keep the DISCONNECT unsent, and the connection open for ever.
void ServerTransport::OnDisconnecting() {
  constexpr uint32_t kPatienceSeconds = 5;
  closeTimer_.Set(kPatienceSeconds, [self = VUnknownPointer<ServerTransport>::Retain(this)] {
    self->CloseTransport(/*force=*/true, VReportMessageParams());
  });
}

// Closing a socket with unread input resets the connection, and a client that still sends might
// lose the DISCONNECT that says why. So the client is left to close it first, unless the process
// has no timers to end the wait.
void ServerTransport::OnDisconnectSent() {
  if (!closeTimer_.IsSet()) return CloseTransport(false, VReportMessageParams());
  GetSocket()->Shutdown(SHUT_WR);
  ContinueReceiving();
}

void ServerTransport::CloseTransport(bool force, VReportMessageParams error) {
  closeTimer_.Cancel();
  Transport::CloseTransport(force, std::move(error));
}

}  // namespace SSH2

/*
 * Runs the client end of a connection: connects by name, offers host-key algorithms, has the
 * client object judge the server's key and asks for the log-in service. The question about the key
 * is a separate object, which keeps this transport alive but can be cut off from it. The answer
 * comes back through that object and either continues the key exchange or disconnects. Once a key
 * is accepted, later exchanges are only compared with its stored blob, without asking again.
 */
#include "ssh/transport/ClientTransport.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"

namespace SSH2 {

static constexpr char kLogInService[] = "ssh-userauth";

// Passes on the answer about a host key, which may come when the transport is long closed.
class HostKeyQuestion final : public VUnknown<IHostkeyProcessor> {
 public:
  explicit HostKeyQuestion(ClientTransport* asker)
      : asker_(VUnknownPointer<ClientTransport>::Retain(asker)) {}

  void Drop() { asker_.Release(); }

  void ContinueKeyExchange() override {
    // Moving the pointer out leaves it empty, so a second answer finds nothing. The local
    // reference keeps the transport alive through the call.
    if (const auto asker = std::move(asker_)) asker->OnHostKeyAccepted();
  }
  void RejectHostKey() override {
    if (const auto asker = std::move(asker_)) asker->OnHostKeyRejected(msg::HostKeyRejectedByUser);
  }
  void OnCertificateAuthorityFailure() override {
    if (const auto asker = std::move(asker_)) {
      asker->OnHostKeyRejected(msg::CertificateAuthorityFailed);
    }
  }

 private:
  VUnknownPointer<ClientTransport> asker_;
};

TransportPointer CreateClientTransport() {
  return MakeObject<ClientTransport>();
}

void ClientTransport::Start(ISocket* socket, ITransportSink* sink, ITransportConfig* config) {
  Initialize(socket, sink, config);
  const IHostKeyVerifier::Host host = GetHost();
  socket->ConnectByName(nullptr, host.name.c_str(), host.port, this);
}

bool ClientTransport::OnPreIdentificationLine(const VString& line) {
  constexpr int kMostLines = 1024;
  Trace(kLevelEvents, L"PRE-IDENT: %1!hs!", line);
  return ++preIdentificationLines_ <= kMostLines;
}

VString ClientTransport::GetHostKeyList() {
  if (!hostKeyList_.IsEmpty()) return hostKeyList_;
  const SSH::AlgorithmTable& table = GetAlgorithmTables().clientHostKey;
  VString configured = GetConfig()->GetHostKeyAlgorithms();
  if (configured.IsEmpty()) configured = SSH::JoinEnabledNames(table, SSH::kOnlyRecommended);
  configured = SSH::IntersectAlgorithmList(
      configured, table, GetConfig()->IsSshRsaAllowed() ? SSH::SshRsa::Allow : SSH::SshRsa::Drop);

  VString known;
  if (GetConfig()->OrderHostKeysByKnownKeys() && GetVerifier()) {
    known = GetVerifier()->GetKnownHostKeyAlgorithms(GetHost());
  }
  VArray<VString> names;
  VSplitString(configured.c_str(), names, ',');
  // Both groups keep the configured order: with "a,b,c" configured and "c" known, the result is
  // "c,a,b".
  VArray<VString> first, others;
  for (const VString& name : names) {
    if (name == "null" && !GetKex().AllowsNullHostKey()) continue;
    (HasAlgorithm(known, name) ? first : others).Add(name);
  }
  for (const VString& name : others) first.Add(name);
  return hostKeyList_ = VJoinStrings(first, ",");
}

void ClientTransport::OnFirstKeys() {
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_SERVICE_REQUEST);
  request->PutString(kLogInService);
  isServiceRequested_ = true;
  SendPacket(request);
}

bool ClientTransport::AcceptsServiceAccept(const VString& name) {
  // The flag is cleared whatever the name is, so one request permits one answer, and an answer
  // without a request is refused.
  return std::exchange(isServiceRequested_, false) && name == kLogInService;
}

// ---- The server's host key. ----

void ClientTransport::VerifyHostKey(const PublicKey& key) {
  SSHPacket blob;
  key.GetBlob(blob);
  if (isKeyAccepted_) {  // a later key exchange must show the same key
    const bool isSame = std::ranges::equal(blob.GetView(), shownKey_);
    return isSame ? GetKex().OnHostKeyAccepted() : OnHostKeyRejected(msg::HostKeyRejectedByUser);
  }

  IHostKeyVerifier* verifier = GetVerifier();
  if (!verifier) {
    return Disconnect(DisconnectReason::HostKeyNotVerifiable,
                      VReportMessageParams(msg::InterfaceMissing).With("IHostKeyVerifier"));
  }
  shownKey_.assign(blob.GetView().begin(), blob.GetView().end());
  question_ = MakeObject<HostKeyQuestion>(this);
  // The verifier may answer inside the call, which releases question_. This copy keeps the object
  // alive until the call returns.
  const auto question = question_;
  verifier->VerifyHostKey(key, GetHost(), question.Get());
}

void ClientTransport::OnHostKeyAccepted() {
  question_.Release();
  isKeyAccepted_ = true;
  GetKex().OnHostKeyAccepted();
}

void ClientTransport::OnHostKeyRejected(uint32_t message) {
  question_.Release();
  Disconnect(DisconnectReason::HostKeyNotVerifiable, VReportMessageParams(message));
}

IHostKeyVerifier* ClientTransport::GetVerifier() const {
  // Null when no client object is set or it lacks the interface. VerifyHostKey then disconnects,
  // and GetHostKeyList does without the known keys.
  return dynamic_cast<IHostKeyVerifier*>(clientObject_.Get());
}

IHostKeyVerifier::Host ClientTransport::GetHost() {
  IHostKeyVerifier::Host host;
  GetConfig()->GetRemoteAddress(&host.name, &host.port);
  // Start calls this before there is a connection; the address stays null then.
  if (GetState() != TransportState::NotConnected) GetRemoteAddress(host.address.Receive());
  return host;
}

// ---- The end. ----

void ClientTransport::OnSmartCardEvent() {
  if (!usesSmartCard_) return;
  SetCloseInitiator(CloseInitiator::SmartCardRemoved);
  Disconnect(DisconnectReason::ByApplication, VReportMessageParams(msg::ConnectionClosed));
}

void ClientTransport::CloseTransport(bool force, VReportMessageParams error) {
  // The transport and its open question hold references to each other. Dropping the question's one
  // breaks that cycle and makes a late answer do nothing.
  if (const auto question = std::move(question_)) question->Drop();
  Transport::CloseTransport(force, std::move(error));
  clientObject_.Release();
}

}  // namespace SSH2

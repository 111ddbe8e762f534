/*
 * Runs a key exchange in which a GSSAPI context proves the server, in place of a signature by a
 * host key. CheckAvailable opens a context on trial to see whether the method can be offered, and
 * Begin opens the one that is used. Tokens then pass between AcceptToken on the server and
 * OnContinue on the client until the server's context is complete. SendComplete answers with the
 * server's public value and a MIC of the exchange hash, which OnComplete verifies. Both sides
 * derive the secret and the hash in AgreeOnSecret and end in Finish.
 */
#include "ssh/kex/GssapiDiffieHellman.h"

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "ssh/gssapi/OwnHostName.h"
#include "ssh/packet/RemoteIdentification.h"

namespace SSH2 {
namespace {

enum GssMessage : uint8_t {
  kGssInit = 30,
  kGssContinue = 31,
  kGssComplete = 32,
  kGssHostKey = 33,
  kGssError = 34
};

SSHPacket::Bytes ReadString(SSHPacket& packet) {
  SSHPacket::Bytes bytes;
  packet.GetStringInPlace(&bytes);
  return bytes;
}

}  // namespace

GssapiDiffieHellman::GssapiDiffieHellman(IKexTransport& transport, const char* name,
                                         const char* hash, KeyAgreementFactory createAgreement,
                                         const VString& mechanism)
    : KexMethodBase(transport, hash),
      name_(name),
      mechanism_(mechanism),
      createAgreement_(createAgreement) {}

// ---- Whether it can be offered. ----

// Asks the method again whether it can be offered, once a host name is known. Until then it keeps
// the transport alive.
class GssapiDiffieHellman::NameWaiter final : public VUnknown<IHostnameResolverSink> {
 public:
  explicit NameWaiter(GssapiDiffieHellman& method)
      : transport_(TransportPointer::Retain(&method.transport_.GetPacketPump().GetTransport())),
        method_(VUnknownPointer<GssapiDiffieHellman>::Retain(&method)) {}

  void OnResolved(void*, const IReportMessageParams*, const HostnameResolution*) override {
    IKexTransport& transport = method_->transport_;
    if (!transport.GetPacketPump().GetConfig()) return;  // closed meanwhile
    // The look-up's result isn't read here. CheckAvailable starts again from the beginning and
    // asks for the name anew.
    transport.OnKexFilterComplete(method_->name_.c_str(),
                                  method_->CheckAvailable() == Availability::Include);
  }

 private:
  // Declared before method_ and so released after it: the method refers to the transport.
  const TransportPointer transport_;
  const VUnknownPointer<GssapiDiffieHellman> method_;
};

bool GssapiDiffieHellman::Initialize(ITransportConfig* config) {
  control_ = dynamic_cast<IGssapiControl*>(config);
  if (!control_) return true;  // CheckAvailable excludes the method
  const std::optional<VUnicodeString> pattern = control_->GetServicePrincipalName();
  if (pattern) servicePattern_ = *pattern;
  // False only when no pattern was given, which means that the user cancelled.
  return pattern.has_value();
}

IKexMethod::Availability GssapiDiffieHellman::CheckAvailable() {
  if (!control_) return Availability::Exclude;
  const auto service = GetServiceName(MakeObject<NameWaiter>(*this).Get());
  // The waiter answers later, through OnKexFilterComplete.
  if (!service) return Availability::Pending;
  Token unused;
  // Opening a context is the test: a client without a ticket, or a server without credentials for
  // the service, fails here. Nothing is delegated, since the token is thrown away.
  const VReportMessageParams failure = OpenContext(*service, GssapiDelegation::None, unused);
  if (failure == 0) return Availability::Include;
  transport_.GetPacketPump().Trace(kLevelDetails, L"[GSS/%1!hs!] : %2", mechanism_,
                                   failure.GetSingleLineTextTrimmed());
  return Availability::Exclude;
}

// None while a look-up runs. Its result is kept, so only the first exchange waits.
std::optional<VUnicodeString> GssapiDiffieHellman::GetServiceName(IHostnameResolverSink* waiter) {
  IPacketPump& pump = transport_.GetPacketPump();
  if (!transport_.IsServer()) return MakeTargetName(servicePattern_, pump, waiter);
  const std::optional<VString> host = GetOwnHostName(waiter);
  if (!host) return std::nullopt;
  AddressPointer local;
  pump.GetTransport().GetLocalAddress(local.Receive());
  // The machine's own name stands for both $(HOST) and $(FQDN). The port is 0 if the local address
  // isn't known.
  return ExpandServiceName(servicePattern_, *host, local ? local->GetPort() : 0, *host);
}

VReportMessageParams GssapiDiffieHellman::OpenContext(const VUnicodeString& service,
                                                      GssapiDelegation delegation, Token& first) {
  // Made anew for each call, because on a client the context tried out by CheckAvailable has
  // already produced its first token.
  context_ = MakeObject<VGssapiUserContext>();
  bool isReady;
  if (transport_.IsServer()) {
    context_->SetMechanism(mechanism_);
    isReady = context_->AcquireCredentials(service.c_str(), gss::kAccept);
  } else {
    isReady = PrepareClientContext(*context_, mechanism_, service, delegation);
    // Only a client begins with a token. On a server `first` stays empty, and the context waits
    // for the client's.
    if (isReady) return MakeFirstToken(*context_, service, first);
  }
  return isReady ? VReportMessageParams() : context_->GetLastError();
}

// ---- The exchange. ----

void GssapiDiffieHellman::Begin() {
  // CheckAvailable had the name before it answered Include, so no waiter is passed, and a missing
  // name ends the exchange.
  const auto service = control_ ? GetServiceName(nullptr) : std::nullopt;
  if (!service) return Refuse();
  Token first;
  const VReportMessageParams failure = OpenContext(*service, control_->GetDelegation(), first);
  if (failure != 0) return Fail(failure);
  // The agreement marks the exchange as running: OnMessage takes nothing before this line, nor
  // after Finish has reset it.
  agreement_ = createAgreement_();
  // The server makes its value only in SendComplete, once the client's tokens have completed the
  // context.
  if (transport_.IsServer() || !MakeOwnValue()) return;

  const SSHPacketPointer init = SSHPacket::Message(kGssInit, /*sensitive=*/true);
  init->PutString(first);
  agreement_->PutValue(*init, ownValue_);
  transport_.QueueTransportPacket(init);
}

bool GssapiDiffieHellman::OnMessage(uint8_t number, SSHPacket& packet) {
  if (!agreement_) return false;
  if (transport_.IsServer()) {
    // OnInit sets clientValue_, so a server takes one kGssInit and after it only kGssContinue.
    if (number != (clientValue_ ? kGssContinue : kGssInit)) return false;
    if (clientValue_) {
      AcceptToken(ReadString(packet));
    } else {
      OnInit(packet);
    }
    return true;
  }
  // The table only maps numbers to handlers. Whether a message fits the moment is for the handlers
  // to check, as OnContinue does with IsComplete and OnHostKey with hostKey_.
  static constexpr struct {
    GssMessage number;
    void (GssapiDiffieHellman::*take)(SSHPacket& packet);
  } kFromServer[] = {
      {kGssContinue, &GssapiDiffieHellman::OnContinue},
      {kGssComplete, &GssapiDiffieHellman::OnComplete},
      {kGssHostKey, &GssapiDiffieHellman::OnHostKey},
      {kGssError, &GssapiDiffieHellman::OnError},
  };
  for (const auto& message : kFromServer) {
    if (message.number != number) continue;
    (this->*message.take)(packet);
    return true;
  }
  return false;
}

// ---- The server's side. ----

void GssapiDiffieHellman::OnInit(SSHPacket& packet) {
  const Bytes token = ReadString(packet);
  const Bytes value = agreement_->GetValue(packet);
  // Copied, because the value is needed when the context is complete, which may take further
  // packets. The token is used at once.
  clientValue_.emplace(value.begin(), value.end());
  AcceptToken(token);
}

void GssapiDiffieHellman::AcceptToken(Bytes token) {
  Token answer;
  if (!context_->AcceptContext(token, answer)) return Fail(context_->GetLastError());
  if (context_->IsComplete()) return SendComplete(answer);
  // With neither a complete context nor a token to send, both sides would wait for each other, so
  // the exchange ends.
  answer.empty() ? Refuse() : SendContinue(answer);
}

void GssapiDiffieHellman::SendComplete(const Token& last) {
  // The order matters: AgreeOnSecret puts ownValue_ into the hash, and GetMic needs that hash.
  if (!MakeOwnValue() || !AgreeOnSecret(*clientValue_)) return;
  Token mic;
  if (!context_->GetMic(GetExchangeHash(), mic)) return Fail(context_->GetLastError());

  const SSHPacketPointer complete = SSHPacket::Message(kGssComplete, /*sensitive=*/true);
  agreement_->PutValue(*complete, ownValue_);
  complete->PutString(mic);
  // Tells the client whether a last token follows; OnComplete reads one only if this is true.
  complete->PutBoolean(!last.empty());
  if (!last.empty()) complete->PutString(last);
  transport_.QueueTransportPacket(complete);
  Finish();
}

// ---- The client's side. ----

void GssapiDiffieHellman::OnContinue(SSHPacket& packet) {
  const Bytes token = ReadString(packet);
  // A complete context expects no further token.
  if (context_->IsComplete()) return Refuse();
  Token answer;
  if (!context_->InitializeContext(token, answer)) return Fail(context_->GetLastError());
  // Having no answer isn't an error: the client's context may be complete now, and the server's
  // kGssComplete comes next.
  if (!answer.empty()) SendContinue(answer);
}

void GssapiDiffieHellman::OnHostKey(SSHPacket& packet) {
  const Bytes blob = ReadString(packet);
  if (hostKey_) return Refuse();
  // Copied, since the blob enters the exchange hash only when a later packet, kGssComplete,
  // arrives.
  hostKey_.emplace(blob.begin(), blob.end());
}

void GssapiDiffieHellman::OnComplete(SSHPacket& packet) {
  const Bytes serverValue = agreement_->GetValue(packet);
  const Bytes mic = ReadString(packet);
  bool hasToken;
  packet.GetBoolean(&hasToken);
  // The last token has to be used before AgreeOnSecret, which demands a complete context.
  if (hasToken) {
    if (context_->IsComplete()) return Refuse();
    Token unused;
    if (!context_->InitializeContext(ReadString(packet), unused)) {
      return Fail(context_->GetLastError());
    }
  }
  if (!AgreeOnSecret(serverValue)) return;
  // The MIC covers the hash of both public values and the secret, so it shows that the
  // authenticated server took part in this very exchange.
  if (!context_->VerifyMic(GetExchangeHash(), mic)) return Fail(context_->GetLastError());
  Finish();
}

void GssapiDiffieHellman::OnError(SSHPacket& packet) {
  packet.Skip(2 * sizeof(uint32_t));  // the major and the minor status
  VString text;
  packet.GetString(text);
  // The text was written by the server, so it passes through MakePrintable before it goes into a
  // report.
  Fail(VReportMessageParams(msg::GssapiProviderFailed).With(MakePrintable(text)));
}

// ---- Both sides. What returns false has ended the connection. ----

bool GssapiDiffieHellman::MakeOwnValue() {
  CryptoPP::RandomNumberGenerator* rng = GetCryptoRng();
  if (!rng) {
    Fail(VReportMessageParams(msg::RandomSourceFailed));
    return false;
  }
  ownValue_ = agreement_->MakePublicValue(*rng);
  return true;
}

void GssapiDiffieHellman::SendContinue(const Token& token) {
  const SSHPacketPointer packet = SSHPacket::Message(kGssContinue, /*sensitive=*/true);
  packet->PutString(token);
  transport_.QueueTransportPacket(packet);
}

bool GssapiDiffieHellman::AgreeOnSecret(Bytes peerValue) {
  // Mutual authentication is what tells the client who the server is, and without integrity the
  // context offers no MIC to bind the exchange to it.
  const bool isPeerProven =
      context_->IsComplete() && context_->HasMutualAuthentication() && context_->HasIntegrity();
  // A context that falls short takes the same way out as an unfit public value: an empty secret
  // and a refusal.
  const SecureBytes secret = isPeerProven ? agreement_->Agree(peerValue) : SecureBytes();
  if (secret.empty()) {
    Refuse();
    return false;
  }
  const bool isServer = transport_.IsServer();
  // The client's value comes first on both sides, so the server puts the peer's value before its
  // own and the client does the reverse.
  agreement_->PutValue(exchanged_, isServer ? peerValue : Bytes(ownValue_));
  agreement_->PutValue(exchanged_, isServer ? Bytes(ownValue_) : peerValue);
  // Only OnHostKey fills hostKey_, and only a client gets there. In other cases an empty host key
  // is hashed.
  ComputeExchangeHash(hostKey_ ? Bytes(*hostKey_) : Bytes(), AsBytes(secret));
  return true;
}

void GssapiDiffieHellman::Finish() {
  agreement_.reset();
  isFinished_ = true;
  transport_.ReadyForNewKeys();
  // No host key awaits the user's decision here, so NEWKEYS follows at once.
  transport_.SendNewKeys();
}

}  // namespace SSH2

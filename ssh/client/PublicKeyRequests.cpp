// What AuthenticatorPublicKey sends for the current key.

#include "ssh/agent/AgentMessages.h"
#include "ssh/client/AuthenticatorPublicKey.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"

namespace SSH2 {

// Keys of these two names can be signed with SHA-1 or with MD5, so StartSignedRequest allows them
// a second attempt.
static bool HasTwoSignatureFormats(const VString& algorithm) {
  return algorithm == "x509v3-sign-rsa" || algorithm == "x509v3-ssh-rsa";
}

// Only RSA keys named "ssh-rsa", with or without a certificate, get another name: the first SHA-2
// one that the server lists and the key supports. The server's list is searched for the bare name,
// while the key is asked about the name with the certificate ending. If the list has just
// "rsa-sha2-256", a plain key yields that; without a match the key's own name stays.
VString AuthenticatorPublicKey::ChooseAlgorithm() const {
  VString name = key_->GetAlgorithmName();
  if (CutCertificateEnding(name) != "ssh-rsa") return name;
  for (const char* better : {"rsa-sha2-512", "rsa-sha2-256"}) {
    VString whole(better);
    if (showsCertificate_) whole.Append(kCertificateEnding);
    if (serverAlgorithms_.find(better) != VString::npos &&
        key_->SupportsSignatureAlgorithm(whole.c_str())) {
      return whole;
    }
  }
  return name;
}

// Builds everything up to and including the key blob, which is the whole of a query. For a signed
// request these same bytes are covered by the signature, which SendSignedRequest appends
// afterwards, so nothing may be put in between.
SSHPacketPointer AuthenticatorPublicKey::MakeRequest(bool isSigned) const {
  SSHPacketPointer request = SSHPacket::Message(SSH_MSG_USERAUTH_REQUEST, /*sensitive=*/true);
  PutRequestStart(*request, user_.c_str(), "publickey", &GetPacketPump());
  request->PutBoolean(isSigned);
  request->PutString(ChooseAlgorithm());
  SSHPacket blob;
  key_->GetBlob(blob);
  request->PutPacket(blob);
  return request;
}

// ---- The query: would the server take this key? ----

void AuthenticatorPublicKey::ProceedWithKey() {
  static constexpr struct {
    const wchar_t* name;
    FingerprintType type;
    FingerprintEncoding encoding;
  } kFingerprints[] = {
      {L"SHA-2 base64", FingerprintType::SHA256, FingerprintEncoding::Base64},
      {L"SHA-2", FingerprintType::SHA256, FingerprintEncoding::Hexadecimal},
      {L"SHA-1", FingerprintType::SHA1, FingerprintEncoding::Hexadecimal},
      {L"MD5", FingerprintType::MD5, FingerprintEncoding::Hexadecimal},
  };
  if (!key_) return;
  IPacketPump& pump = GetPacketPump();
  for (const auto& print : kFingerprints) {
    pump.Trace(kLevelEvents,
               L"SENT : USERAUTH_REQUEST [publickey (%3) - unsigned%1,fingerprint (%4 hash): %2]",
               IsAgentStore() ? L",agent" : L"", key_->GetFingerprint(print.type, print.encoding),
               ChooseAlgorithm(), print.name);
  }
  // HandlePacket accepts the server's answer only in this state, so it is set before the packet
  // goes out.
  awaited_ = Awaited::AnswerToQuery;
  pump.SendPacket(MakeRequest(/*isSigned=*/false));
}

// Returns false for a packet that isn't the awaited answer to a query, without reading its
// contents.
bool AuthenticatorPublicKey::HandlePacket(SSHPacket& packet) {
  if (packet.GetMessageNumber() != SSH_MSG_USERAUTH_PK_OK || awaited_ != Awaited::AnswerToQuery) {
    return false;
  }
  GetPacketPump().Trace(kLevelEvents, L"RECV : SSH_MSG_USERAUTH_PK_OK");
  SSHPacket::Bytes algorithm, blob;
  packet.GetStringInPlace(&algorithm);
  packet.GetStringInPlace(&blob);
  awaited_ = Awaited::Nothing;
  // A signature is made only if the server repeated the blob of the current key; an answer about
  // another key is reported instead.
  if (key_->MatchesBlob(blob)) {
    StartSignedRequest();
  } else {
    ui_->OnStatus(VReportMessageParams(msg::ServerNamedOtherKey), this);
  }
  return true;
}

// ---- The signed request. ----

void AuthenticatorPublicKey::StartSignedRequest() {
  IPacketPump& pump = GetPacketPump();
  // Each call moves on to the next format. An "x509v3-ssh-rsa" key goes from NoneYet to First
  // (SHA-1), then to Last (MD5), and a third call ends here; a key with one format goes straight
  // to Last and ends here on the second.
  if (format_ == SignatureFormat::Last) {
    pump.Trace(kLevelEvents, L"FAIL : No known signature formats were accepted.");
    return ui_->OnStatus(VReportMessageParams(msg::NoSignatureAccepted).With(storeName_), this);
  }
  const bool hasAnother =
      format_ == SignatureFormat::NoneYet && HasTwoSignatureFormats(key_->GetAlgorithmName());
  format_ = hasAnother ? SignatureFormat::First : SignatureFormat::Last;
  formatName_ = L"May 2000 Standard";
  request_ = MakeRequest(/*isSigned=*/true);
  // The signature covers the session identifier, as a string with its length, followed by the bare
  // bytes of the request. This binds it to the present connection.
  signedData_.Clear();
  signedData_.PutString(pump.GetSessionId());
  signedData_.PutBytes(request_->GetView());

  const AgentPointer agent = agent_;
  if (!agent) return SignWithStore(nullptr);
  pump.Trace(kLevelLookups, L"[Agent] : Using SSH Agent for signing.");
  // The agent's answer comes in through OnSignature, so the unfinished request has to wait in
  // request_ until then.
  agent->SetSink(this);
  agent->Sign(*key_, ChooseAlgorithm(), signedData_.GetView());
}

void AuthenticatorPublicKey::OnSignature(uint32_t status, SSHPacket::Bytes signature) {
  // Without a pending request there is nothing to attach a signature to, so the answer is dropped.
  if (!request_) return;
  if (status == 0) {
    format_ = SignatureFormat::Last;  // an agent has but one
    return SendSignedRequest(signature);
  }
  if (status != msg::AgentLacksKey) return OnSigningFailed(VReportMessageParams(status));
  // The agent lacking a key is no failure if the key came from a store, which can then sign
  // itself. For a key from the agent there is no such fallback, and the next key is tried.
  if (!IsAgentStore()) return SignWithStore(nullptr);
  TryNextKeyOrSource();
}

// `passphrase` is null until one was asked for.
void AuthenticatorPublicKey::SignWithStore(const wchar_t* passphrase) {
  // Once loaded, the private key is kept, so signing again in the second format needs no further
  // passphrase.
  if (!privateKey_) {
    if (!passphrase && store_->IsLoginRequired()) return AskForPassphrase(VReportMessageParams());
    privateKey_ = store_->GetPrivateKey(passphrase);
  }
  if (!privateKey_) {
    const VReportMessageParams error = store_->GetLastError();
    // Only a wrong passphrase leads back to the prompt, and request_ stays in place for the next
    // try. Other errors give the request up.
    if (passphrase && error == msg::PassphraseIncorrect) return AskForPassphrase(error);
    request_.Release();
    return ui_->OnStatus(DescribeStoreError(msg::PrivateKeyFileNotLoaded, error), this);
  }

  privateKey_->SetCompatibilityFlags(ChooseSignatureFormat());
  // The signature has to use the algorithm already named in the request, and ChooseAlgorithm
  // supplies the name in both places.
  const VString algorithm = ChooseAlgorithm();
  if (CutCertificateEnding(key_->GetAlgorithmName()) == "ssh-rsa") {
    privateKey_->SetSignatureAlgorithm(algorithm.c_str());
  }
  SSHPacket signature;
  if (!privateKey_->CanSign() || !privateKey_->Sign(signedData_.GetView(), signature)) {
    return OnSigningFailed(privateKey_->GetLastError());
  }
  // Reached only after the key has signed successfully, but before the server has judged the
  // signature.
  if (agent_ && ui_->AddKeysToAgent() && !store_->IsSmartCard()) {
    GetPacketPump().Trace(kLevelLookups, L"[Agent] : Adding keys to SSH Agent.");
    agent_->AddIdentity(*privateKey_, AgentKeys::SSH2);
  }
  SendSignedRequest(signature.GetView());
}

// Returns the compatibility flags that make the private key sign in the format `format_`.
uint32_t AuthenticatorPublicKey::ChooseSignatureFormat() {
  const uint32_t flags = key_->GetCompatibilityFlags();
  const VString name = key_->GetAlgorithmName();
  if (name == "x509v3-rsa2048-sha256") formatName_ = L"May 2000 Standard RSA SHA256 x.509";
  if (!HasTwoSignatureFormats(name)) return flags;
  const bool usesSha1 = format_ == SignatureFormat::First;
  formatName_ = usesSha1 ? L"May 2000 Standard SHA1 x.509" : L"May 2000 Standard MD5 x.509";
  return usesSha1 ? flags | kX509Sha1Signatures : flags & ~kX509Sha1Signatures;
}

void AuthenticatorPublicKey::SendSignedRequest(SSHPacket::Bytes signature) {
  // Taking the request out of request_ ends the signing step; OnSignature ignores answers when no
  // request is pending.
  const SSHPacketPointer request = std::move(request_);
  request->PutString(signature);
  GetPacketPump().Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [publickey (%3) - signed,%1%2]",
                        IsAgentStore() ? L"agent," : L"", formatName_, ChooseAlgorithm());
  awaited_ = Awaited::AnswerToSignature;
  GetPacketPump().SendPacket(request);
}

void AuthenticatorPublicKey::OnSigningFailed(const VReportMessageParams& cause) {
  request_.Release();
  ui_->OnStatus(
      VReportMessageParams(msg::LoginSignatureFailed).With(cause.GetSingleLineTextTrimmed()), this);
}

}  // namespace SSH2

#include "keyassist/ssh1/auth/AuthenticatorRSA.h"

#include <algorithm>
#include <cstdlib>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/agent/AgentKeyStore.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/KeyStoreName.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/keys/RSAPublicKey.h"
#include "ssh/keys/RsaAdapter.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

void AuthenticatorRSA::Start() {
  GetUI().OnStatus(VReportMessageParams(), this);
}

void AuthenticatorRSA::OnDropped() {
  DropStore();
  CloseAgent();
}

void AuthenticatorRSA::CloseAgent() {
  if (const AgentPointer agent = std::move(agent_)) agent->Close();
}

// ---- Sources of keys. ----

void AuthenticatorRSA::Begin(const wchar_t* user) {
  if (!IsCurrent() || agent_) return;
  const Self self = Self::Retain(this);
  user_ = user;
  if (!getenv("SSH_AUTH_SOCK")) return AskForIdentity(VReportMessageParams());
  agent_ = CreateAgentClient([this] { return GetUI().CreateAgentSocket(); }, &GetPacketPump());
  agent_->SetSink(this);
  agent_->Connect();
}

// If the agent is gone, the user's key files are still tried.
void AuthenticatorRSA::OnConnect(uint32_t status) {
  VReportMessageParams failure;
  if (status != 0) {
    CloseAgent();
    failure.Reset(msg::AgentConnectFailed);
    failure.AddMessageInsert(status);
    Trace(L"%1", failure.GetSingleLineTextTrimmed());
  }
  if (status != 0 || !GetUI().UseAgent()) {
    return AskForIdentity(GetUI().OffersIdentities() ? VReportMessageParams() : failure);
  }
  storeName_ = AgentKeyStore::kName;
  isAgentStore_ = true;
  store_ = AgentKeyStore::Open(agent_, AgentKeys::SSH1, this);
  OfferNextKey();
}

void AuthenticatorRSA::OnIdentity(uint32_t status, const PublicKey*) {
  if (!isAgentStore_) return;
  const Self self = Self::Retain(this);
  VReportMessageParams whyNot;
  if (status == 0) return OfferCurrentKey(whyNot) ? void() : OfferNextKey(whyNot);
  if (status != msg::NoMoreFiles) Trace(L"RECV: Agent failed listing keys: %1!u!", status);
  AskForIdentity(VReportMessageParams());
}

void AuthenticatorRSA::AskForIdentity(const VReportMessageParams& status) {
  DropStore();
  if (GetUI().OffersIdentities()) return GetUI().SelectIdentity(status, this);
  if (status != 0) {
    GetUI().OnStatus(status, this);
  } else {
    NextMethod();
  }
}

void AuthenticatorRSA::UseKeyStore(const wchar_t* name) {
  if (!IsCurrent()) return;
  const Self self = Self::Retain(this);
  DropStore();
  storeName_ = name;
  VReportMessageParams error;
  store_ = OpenKeyStore(KeyStoreName(name).store.c_str(), error);
  if (!store_) return OnStoreFailed(msg::PublicPartNotLoaded, error);
  if (store_->NeedsPassphrase()) {
    AskForPassphrase(VReportMessageParams());
  } else {
    OfferNextKey();
  }
}

void AuthenticatorRSA::OnStoreFailed(uint32_t id, const VReportMessageParams& cause) {
  AskForIdentity(VReportMessageParams(id).With(storeName_).With(cause.GetTextTrimmed()));
}

void AuthenticatorRSA::DropStore() {
  store_.Release();
  isAgentStore_ = false;
  offered_.reset();
  challenge_.clear();
}

// ---- Offers. ----

void AuthenticatorRSA::OfferNextKey(VReportMessageParams whyNot) {
  while (store_->MoveNext()) {
    if (OfferCurrentKey(whyNot)) return;
  }
  const VReportMessageParams error = store_->GetLastError();
  if (error == msg::IoPending) return;  // OnIdentity goes on
  if (isAgentStore_) return AskForIdentity(VReportMessageParams());
  OnStoreFailed(msg::PublicPartNotLoaded,
                error == msg::ObjectNotFound && whyNot != 0 ? whyNot : error);
}

bool AuthenticatorRSA::OfferCurrentKey(VReportMessageParams& whyNot) {
  const auto key = store_->GetKey();
  const auto* rsa = key ? dynamic_cast<const RSAPublicKey*>(&key->GetPlainKey()) : nullptr;
  if (!rsa) {
    whyNot = key ? VReportMessageParams(msg::Ssh1KeyTypeUnusable).With(key->GetAlgorithmName())
                 : store_->GetLastError();
    return false;
  }
  offered_ = rsa->Clone();
  RsaAdapter numbers;
  rsa->ExportToAdapter(numbers);
  const SSHPacketPointer request = SSHPacket::Message(SSH_CMSG_AUTH_RSA);
  request->PutUInt16(static_cast<uint16_t>(8 * numbers.GetModulusLength()));
  request->PutBytes(numbers.GetModulus());
  Trace(L"SENT : SSH_MSG_AUTH_RSA [%1fingerprint: %2!hs!]", isAgentStore_ ? L"agent," : L"",
        rsa->GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Hexadecimal));
  Send(request);
  return true;
}

void AuthenticatorRSA::OnFailure() {
  offered_.reset();
  if (isAgentStore_) return OfferNextKey();
  AskForIdentity(VReportMessageParams(msg::PublicKeyLoginFailed).With(storeName_).With(user_));
}

// ---- The challenge. ----

bool AuthenticatorRSA::OnPacket(SSHPacket& packet) {
  if (packet.GetMessageNumber() != SSH_SMSG_AUTH_RSA_CHALLENGE || !offered_) return false;
  Trace(L"RECV: RSA authentication challenge");
  const std::unique_ptr<PublicKey> key = std::move(offered_);
  const size_t length = static_cast<const RSAPublicKey&>(*key).GetModulusLength();
  SSHPacket::Bytes number;
  if (!GetInteger(packet, &number) || number.size() > length) return false;
  challenge_.assign(length - number.size(), 0);
  challenge_.insert(challenge_.end(), number.begin(), number.end());

  if (isAgentStore_) {
    agent_->SetSink(this);
    agent_->RsaChallenge(*key, GetPacketPump().GetSessionId(), challenge_);
  } else {
    if (store_->IsLoginRequired()) {
      AskForPassphrase(VReportMessageParams());
    } else {
      Respond(nullptr);
    }
  }
  return true;
}

void AuthenticatorRSA::AskForPassphrase(const VReportMessageParams& status) {
  VUnicodeString comment;
  store_->GetAttribute(L"Comment", comment);
  GetUI().PromptForPassphrase(status, comment, this);
}

// Some files hide even their public key, and are unlocked before there is a challenge.
void AuthenticatorRSA::SubmitPassphrase(const wchar_t* passphrase) {
  if (!store_) return;
  const Self self = Self::Retain(this);
  if (!challenge_.empty()) return Respond(passphrase);
  if (store_->Login(passphrase)) {
    OfferNextKey();
  } else {
    AskForPassphrase(VReportMessageParams(store_->GetLastError()));
  }
}

void AuthenticatorRSA::Respond(const wchar_t* passphrase) {
  const auto key = store_->GetPrivateKey(passphrase);
  if (!key) {
    const VReportMessageParams error = store_->GetLastError();
    if (error == msg::PassphraseIncorrect) return AskForPassphrase(error);
    return OnStoreFailed(msg::PrivateKeyFileNotLoaded, error);
  }
  if (agent_ && GetUI().AddKeysToAgent()) {
    agent_->SetSink(this);
    agent_->AddIdentity(*key, AgentKeys::SSH1);
  }
  const SSHPacketPointer response = SSHPacket::Message(SSH_CMSG_AUTH_RSA_RESPONSE);
  const std::vector<uint8_t> challenge = std::exchange(challenge_, {});
  if (!key->AnswerSsh1Challenge(GetPacketPump().GetSessionId(), challenge, *response)) {
    return AskForIdentity(key->GetLastError());
  }
  Trace(L"SEND: RSA authentication response");
  Send(response);
}

void AuthenticatorRSA::OnIdentityAdded(uint32_t status) {
  if (status != 0) Trace(L"RECV: Agent failed adding key: %1!u!", status);
}

void AuthenticatorRSA::OnRsaResponse(uint32_t status, SSHPacket::Bytes digest) {
  if (status != 0) {
    Trace(L"RECV: Agent failed decrypting: %1!u!", status);
    return NextMethod();
  }
  const SSHPacketPointer response = SSHPacket::Message(SSH_CMSG_AUTH_RSA_RESPONSE);
  response->PutBytes(digest);
  Trace(L"SEND: RSA authentication response <agent>");
  Send(response);
}

}  // namespace SSH1

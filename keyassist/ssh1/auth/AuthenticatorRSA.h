#pragma once

#include "keyassist/ssh1/auth/Authenticator.h"
#include "ssh/agent/AgentClient.h"
#include "ssh/client/IPublicKeyUI.h"
#include "ssh/keys/KeyStore.h"

namespace SSH1 {

// Offers RSA keys: the agent's, then those of the files that the UI names. The server answers a
// key that it knows with a challenge; only then is the private key unlocked.
class AuthenticatorRSA final
    : public VUnknown<
          AuthenticatorWith<SSH2::IPublicKeyUI, SSH2::IAuthenticatorPublicKey, SSH2::IAgentSink>> {
 public:
  using VUnknown::VUnknown;

  // Authenticator
  void Start() override;
  bool OnPacket(SSHPacket& packet) override;
  void OnFailure() override;
  void OnDropped() override;

  // IAuthenticatorPublicKey
  void Begin(const wchar_t* user) override;
  void UseKeyStore(const wchar_t* name) override;
  void SubmitPassphrase(const wchar_t* passphrase) override;
  void ProceedWithKey() override {}  // no warning is shown that this would answer
  void SkipKey() override { NextMethod(); }

 private:
  using Self = VUnknownPointer<AuthenticatorRSA>;

  // IAgentSink
  void OnConnect(uint32_t status) override;
  void OnIdentity(uint32_t status, const SSH2::PublicKey* key) override;
  void OnIdentityAdded(uint32_t status) override;
  void OnRsaResponse(uint32_t status, SSHPacket::Bytes response) override;

  void AskForIdentity(const VReportMessageParams& status);
  void AskForPassphrase(const VReportMessageParams& status);
  void OnStoreFailed(uint32_t id, const VReportMessageParams& cause);
  void OfferNextKey(VReportMessageParams whyNot = VReportMessageParams());
  bool OfferCurrentKey(VReportMessageParams& whyNot);
  void Respond(const wchar_t* passphrase);
  void DropStore();
  void CloseAgent();

  VUnicodeString user_;
  SSH2::AgentPointer agent_;
  SSH2::KeyStorePointer store_;
  VUnicodeString storeName_;
  bool isAgentStore_ = false;
  std::unique_ptr<SSH2::PublicKey> offered_;  // until the server answers
  std::vector<uint8_t> challenge_;            // as long as the modulus
};

}  // namespace SSH1

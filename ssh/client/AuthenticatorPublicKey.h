#pragma once

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "ssh/agent/AgentClient.h"
#include "ssh/client/Authenticator.h"
#include "ssh/client/IPublicKeyUI.h"
#include "ssh/client/X509Form.h"
#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// The method "publickey" (RFC 4252, section 7). It walks through sources of keys, and through the
// keys of each. The server is asked about a key first; only one that it knows is unlocked and
// signs, in the agent if that has it. A certificate that is refused is tried again as its plain
// key.
class AuthenticatorPublicKey final
    : public VUnknown<AuthenticatorWith<IAuthenticatorPublicKey, IAgentSink>> {
 public:
  AuthenticatorPublicKey(ClientAuthenticationService& service, IPublicKeyUI* ui);

  // Authenticator
  IMethodUI& GetUI() const override { return *ui_; }
  void Start() override;
  bool HandlePacket(SSHPacket& packet) override;
  void OnFailure() override;
  bool UsedSmartCard() const override { return store_ && store_->IsSmartCard(); }
  void OnDropped() override;

  // IAuthenticatorPublicKey
  void Begin(const wchar_t* user) override;
  void UseKeyStore(const wchar_t* name) override;
  void SubmitPassphrase(const wchar_t* passphrase) override;
  void ProceedWithKey() override;
  void SkipKey() override;

 private:
  using Self = VUnknownPointer<AuthenticatorPublicKey>;
  enum class Awaited { Nothing, AnswerToQuery, AnswerToSignature };
  // Which signature format was tried last. Only RSA keys with an X.509 certificate have two.
  enum class SignatureFormat { NoneYet, First, Last };

  // IAgentSink
  void OnConnect(uint32_t status) override;
  void OnIdentity(uint32_t status, const PublicKey* key) override;
  void OnSignature(uint32_t status, SSHPacket::Bytes signature) override;

  // ---- Sources and their keys: AuthenticatorPublicKey.cpp. ----
  void UseNextSource(const VReportMessageParams& status);
  void UseAgentStore();
  void UseNextFile();
  void DropStore();
  void DropKey();
  bool IsAgentStore() const;
  // True when the key is being tried, or awaited from the agent; else `status` says why not.
  bool TryNextKey(VReportMessageParams& status);
  bool TryCurrentKey(VReportMessageParams& status);
  void TryNextKeyOrSource(const VReportMessageParams* whenExhausted = nullptr);
  bool ChooseAcceptedForm(VReportMessageParams& status);
  void ShapeKey();
  bool IsAcceptedByServer() const;
  void AskForPassphrase(const VReportMessageParams& status);
  VReportMessageParams DescribeStoreError(uint32_t id, const VReportMessageParams& cause) const;

  // ---- Requests and signatures: PublicKeyRequests.cpp. ----
  VString ChooseAlgorithm() const;
  SSHPacketPointer MakeRequest(bool isSigned) const;
  void StartSignedRequest();
  void SignWithStore(const wchar_t* passphrase);
  uint32_t ChooseSignatureFormat();
  void SendSignedRequest(SSHPacket::Bytes signature);
  void OnSigningFailed(const VReportMessageParams& cause);

  const VUnknownPointer<IPublicKeyUI> ui_;
  VUnicodeString user_;
  VString serverAlgorithms_;  // "server-sig-algs"

  AgentPointer agent_;
  bool wasIdentityAsked_ = false;
  bool wasAgentTried_ = false;
  std::optional<VDirectoryIterator> walker_;  // from when a folder is named
  VUnicodeString folder_;
  KeyStorePointer store_;
  VUnicodeString storeName_;

  std::unique_ptr<PublicKey> key_;
  std::unique_ptr<PrivateKey> privateKey_;
  X509Form form_;
  bool showsCertificate_ = true;
  Awaited awaited_ = Awaited::Nothing;
  SignatureFormat format_ = SignatureFormat::NoneYet;
  const wchar_t* formatName_ = L"";
  SSHPacketPointer request_;  // while its signature is being made
  SSHPacket signedData_;
};

}  // namespace SSH2

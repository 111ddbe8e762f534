#pragma once

#include "ssh/gssapi/GssapiClient.h"
#include "ssh/kex/KexMethodBase.h"
#include "ssh/kex/KeyAgreement.h"

namespace SSH2 {

// The key exchange of RFC 4462: the server proves itself through a GSSAPI mechanism, with a MIC
// over the exchange hash, and needs no host key.
class GssapiDiffieHellman final : public KexMethodBase {
 public:
  GssapiDiffieHellman(IKexTransport& transport, const char* name, const char* hash,
                      KeyAgreementFactory createAgreement, const VString& mechanism);

  bool Initialize(ITransportConfig* config) override;
  // Not for a client that gets no first token, nor for a server without credentials.
  Availability CheckAvailable() override;
  bool AllowsNullHostKey() const override { return true; }
  IUnknown* GetGssapiContext() const override { return isFinished_ ? context_.Get() : nullptr; }

 private:
  using Token = VGssapiUserContext::Token;
  class NameWaiter;

  std::optional<VUnicodeString> GetServiceName(IHostnameResolverSink* waiter);
  VReportMessageParams OpenContext(const VUnicodeString& service, GssapiDelegation delegation,
                                   Token& first);  // the failure, or 0

  void Begin() override;
  bool OnMessage(uint8_t number, SSHPacket& packet) override;

  // Servers.
  void OnInit(SSHPacket& packet);
  void AcceptToken(Bytes token);
  void SendComplete(const Token& last);

  // Clients.
  void OnContinue(SSHPacket& packet);
  void OnHostKey(SSHPacket& packet);
  void OnComplete(SSHPacket& packet);
  void OnError(SSHPacket& packet);

  bool MakeOwnValue();
  void SendContinue(const Token& token);
  bool AgreeOnSecret(Bytes peerValue);
  void Finish();

  const VString name_, mechanism_;
  const KeyAgreementFactory createAgreement_;
  IGssapiControl* control_ = nullptr;  // the configuration, which outlives the exchange
  VUnicodeString servicePattern_;
  GssapiContextPointer context_;
  std::unique_ptr<KeyAgreement> agreement_;
  std::vector<uint8_t> ownValue_;
  std::optional<std::vector<uint8_t>> clientValue_;  // server: from INIT on
  std::optional<std::vector<uint8_t>> hostKey_;      // client: only hashed, if the server sends one
  bool isFinished_ = false;
};

}  // namespace SSH2

#pragma once

#include "ssh/kex/KexMethodBase.h"
#include "ssh/kex/KeyAgreement.h"

namespace SSH2 {

// Exchanges in which the server proves its host key by signing the exchange hash.
class DiffieHellmanBase : public KexMethodBase {
 public:
  Availability CheckAvailable() override;  // not on a server without host keys
  void OnHostKeyAccepted() override { transport_.SendNewKeys(); }
  bool WasWaitingForDssHostKey() const override;

 protected:
  using KexMethodBase::KexMethodBase;

  // True from when the group is known until the peer's public value has been used.
  bool IsAgreeing() const { return agreement_ != nullptr; }
  void SetAgreement(std::unique_ptr<KeyAgreement> agreement) { agreement_ = std::move(agreement); }

  void SendPublicValue(uint8_t number);                            // client
  void AnswerPublicValue(SSHPacket& packet, uint8_t replyNumber);  // server
  void TakeReply(SSHPacket& packet);                               // client

 private:
  std::unique_ptr<PublicKey> ReadHostKey(Bytes blob) const;

  std::unique_ptr<KeyAgreement> agreement_;
  std::unique_ptr<PublicKey> hostKey_;  // client: stays while the user decides about it
};

}  // namespace SSH2

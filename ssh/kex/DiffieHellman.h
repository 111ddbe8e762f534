#pragma once

#include "ssh/kex/DiffieHellmanBase.h"

namespace SSH2 {

// One value each way, in a group that the method's name fixes: finite fields and curves alike.
class DiffieHellman final : public DiffieHellmanBase {
 public:
  DiffieHellman(IKexTransport& transport, const char* hash, KeyAgreementFactory createAgreement)
      : DiffieHellmanBase(transport, hash), createAgreement_(createAgreement) {}

 private:
  void Begin() override;
  bool OnMessage(uint8_t number, SSHPacket& packet) override;

  const KeyAgreementFactory createAgreement_;
};

}  // namespace SSH2

#pragma once

#include "ssh/kex/DiffieHellmanBase.h"

namespace SSH2 {

// The server chooses a prime of the size that the client asks for (RFC 4419).
class DiffieHellmanGroupExchange final : public DiffieHellmanBase {
 public:
  DiffieHellmanGroupExchange(IKexTransport& transport, const char* hash)
      : DiffieHellmanBase(transport, hash) {}

  Availability CheckAvailable() override;  // not on a server without primes or host keys

 private:
  void Begin() override;
  bool OnMessage(uint8_t number, SSHPacket& packet) override;

  void RequestGroup();                                    // client
  void AnswerRequest(uint8_t number, SSHPacket& packet);  // server
  void TakeGroup(SSHPacket& packet);                      // client

  bool awaitsGroup_ = false;  // server: the request for it
  uint32_t minimum_ = 0;      // client: bits
};

}  // namespace SSH2

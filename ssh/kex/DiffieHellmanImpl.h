#pragma once

#include <cryptopp/integer.h>

#include "ssh/kex/KeyAgreement.h"

namespace SSH2 {

// The multiplicative group of a prime field.
class DiffieHellmanImpl final : public KeyAgreement {
 public:
  DiffieHellmanImpl(const CryptoPP::Integer& prime, const CryptoPP::Integer& generator)
      : prime_(prime), generator_(generator) {}

  std::vector<uint8_t> MakePublicValue(CryptoPP::RandomNumberGenerator& rng) override;
  SecureBytes Agree(Bytes peerValue) override;
  void PutValue(SSHPacket& packet, Bytes value) const override { packet.PutMPIntBytes(value); }
  Bytes GetValue(SSHPacket& packet) const override;

 private:
  const CryptoPP::Integer prime_, generator_;
  CryptoPP::Integer private_;
};

// The primes of RFC 2409 (1024 bits) and RFC 3526 (2048, 3072, 4096, 6144 and 8192 bits), all with
// the generator 2.
CryptoPP::Integer GetStandardPrime(unsigned bits);

}  // namespace SSH2

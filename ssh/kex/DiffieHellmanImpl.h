/*
 * Declares Diffie-Hellman modulo a prime that is given to the constructor; MakePublicValue fills
 * private_, which Agree then needs.
 */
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
  // SSH sends these values as multiple precision integers, which get a leading zero byte when
  // their top bit is set.
  void PutValue(SSHPacket& packet, Bytes value) const override { packet.PutMPIntBytes(value); }
  Bytes GetValue(SSHPacket& packet) const override;

 private:
  // Copies, so the numbers given to the constructor needn't outlive the object.
  const CryptoPP::Integer prime_, generator_;
  CryptoPP::Integer private_;
};

}  // namespace SSH2

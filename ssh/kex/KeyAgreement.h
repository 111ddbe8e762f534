#pragma once

#include <cryptopp/cryptlib.h>

#include <memory>
#include <vector>

#include "ssh/keys/KeyBytes.h"

namespace SSH2 {

// The arithmetic of one side of one Diffie-Hellman agreement. Its private value is made by
// MakePublicValue and wiped with the object. Crypto++'s exceptions pass through.
class KeyAgreement {
 public:
  using Bytes = SSHPacket::Bytes;

  virtual ~KeyAgreement() = default;

  virtual std::vector<uint8_t> MakePublicValue(CryptoPP::RandomNumberGenerator& rng) = 0;
  // The shared secret, a big-endian number; empty when the peer's value must be refused.
  virtual SecureBytes Agree(Bytes peerValue) = 0;

  // Public values travel, and are hashed, as strings; those of finite fields as mpints.
  virtual void PutValue(SSHPacket& packet, Bytes value) const { packet.PutString(value); }
  virtual Bytes GetValue(SSHPacket& packet) const {
    Bytes value;
    packet.GetStringInPlace(&value);
    return value;
  }
};

using KeyAgreementFactory = std::unique_ptr<KeyAgreement> (*)();

}  // namespace SSH2

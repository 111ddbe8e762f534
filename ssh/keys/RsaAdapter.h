#pragma once

#include <cryptopp/integer.h>

#include <vector>

#include "ssh/packet/SSHPacket.h"

namespace SSH1 {

// Protocol version 1 writes a number as a uint16 count of bits and the bytes.
bool GetInteger(SSH2::SSHPacket& packet, SSH2::SSHPacket::Bytes* out);
void PutInteger(SSH2::SSHPacket& packet, SSH2::SSHPacket::Bytes magnitude);

// A public key as version 1 sends it, for SSH2::RSAPublicKey.
class RsaAdapter {
 public:
  // uint32 bits, exponent, modulus.
  bool ReadSsh1PublicKey(SSH2::SSHPacket& packet);
  void Set(const CryptoPP::Integer& modulus, const CryptoPP::Integer& exponent);

  SSH2::SSHPacket::Bytes GetModulus() const { return modulus_; }
  SSH2::SSHPacket::Bytes GetExponent() const { return exponent_; }
  size_t GetModulusLength() const { return modulus_.size(); }

 private:
  std::vector<uint8_t> modulus_, exponent_;
};

}  // namespace SSH1

#pragma once

#include <cryptopp/eccrypto.h>
#include <cryptopp/ecp.h>

#include "ssh/kex/KeyAgreement.h"

namespace SSH2 {

// The curves of RFC 5656, named by their object identifiers. Points travel uncompressed.
class EllipticCurveDiffieHellmanImpl final : public KeyAgreement {
 public:
  explicit EllipticCurveDiffieHellmanImpl(const CryptoPP::OID& curve) : domain_(curve) {}

  std::vector<uint8_t> MakePublicValue(CryptoPP::RandomNumberGenerator& rng) override;
  SecureBytes Agree(Bytes peerValue) override;

 private:
  CryptoPP::ECDH<CryptoPP::ECP>::Domain domain_;
  SecureBytes private_;
};

}  // namespace SSH2

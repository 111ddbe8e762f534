/*
 * Agrees on a secret over the curve given to the constructor. MakePublicValue keeps the private
 * half of a new key pair for Agree, which returns an empty block on failure.
 */
#include "ssh/kex/EllipticCurveDiffieHellmanImpl.h"

namespace SSH2 {

std::vector<uint8_t> EllipticCurveDiffieHellmanImpl::MakePublicValue(
    CryptoPP::RandomNumberGenerator& rng) {
  private_.New(domain_.PrivateKeyLength());
  std::vector<uint8_t> value(domain_.PublicKeyLength());
  domain_.GenerateKeyPair(rng, private_, value.data());
  return value;
}

SecureBytes EllipticCurveDiffieHellmanImpl::Agree(Bytes peerValue) {
  // The domain's Agree is given no length, so other sizes must be turned away first. An
  // uncompressed point on P-256 takes 65 bytes.
  if (peerValue.size() != domain_.PublicKeyLength()) return SecureBytes();
  SecureBytes secret(domain_.AgreedValueLength());
  constexpr bool kCheckPoint = true;  // on the curve, and not at infinity
  if (!domain_.Agree(secret, private_, peerValue.data(), kCheckPoint)) return SecureBytes();
  return secret;
}

}  // namespace SSH2

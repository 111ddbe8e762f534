/*
 * Agrees on a secret with X25519. MakePublicValue must run first, since Agree uses the private_
 * that it leaves; an empty result means failure.
 */
#include "ssh/kex/Curve25519DiffieHellmanImpl.h"

#include "CommonCrypto/curves/X25519.h"

namespace SSH2 {

std::vector<uint8_t> Curve25519DiffieHellmanImpl::MakePublicValue(
    CryptoPP::RandomNumberGenerator& rng) {
  rng.GenerateBlock(private_, kSize);
  std::vector<uint8_t> value(kSize);
  X25519PublicValue(value.data(), private_);
  return value;
}

SecureBytes Curve25519DiffieHellmanImpl::Agree(Bytes peerValue) {
  // The multiplication gets a bare pointer, so the length has to be checked here.
  if (peerValue.size() != kSize) return SecureBytes();
  SecureBytes secret(kSize);
  if (!X25519ScalarMult(secret, private_, peerValue.data())) return SecureBytes();
  return secret;
}

}  // namespace SSH2

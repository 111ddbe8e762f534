/*
 * Declares the X25519 agreement, whose object holds the private value between its two calls.
 */
#pragma once

#include "ssh/kex/KeyAgreement.h"

namespace SSH2 {

// X25519, as RFC 8731 uses it.
class Curve25519DiffieHellmanImpl final : public KeyAgreement {
 public:
  std::vector<uint8_t> MakePublicValue(CryptoPP::RandomNumberGenerator& rng) override;
  SecureBytes Agree(Bytes peerValue) override;

 private:
  // Private value, public value and secret all have this length in bytes.
  static constexpr size_t kSize = 32;

  // This type of block wipes its memory when it is destroyed.
  CryptoPP::FixedSizeSecBlock<uint8_t, kSize> private_;
};

}  // namespace SSH2

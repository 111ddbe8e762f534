#include "ssh/kex/DiffieHellmanImpl.h"

#include <cryptopp/nbtheory.h>

namespace SSH2 {
namespace {

// Twice the strength that RFC 3526 gives its strongest group, 310 bits, and some more. Exponents as
// long as the prime would only be slower.
constexpr size_t kExponentBits = 640;

}  // namespace

std::vector<uint8_t> DiffieHellmanImpl::MakePublicValue(CryptoPP::RandomNumberGenerator& rng) {
  private_.Randomize(rng, kExponentBits);
  const CryptoPP::Integer value = CryptoPP::ModularExponentiation(generator_, private_, prime_);
  std::vector<uint8_t> bytes(value.ByteCount());
  value.Encode(bytes.data(), bytes.size());
  return bytes;
}

SecureBytes DiffieHellmanImpl::Agree(Bytes peerValue) {
  // 1 and p - 1 lead to secrets that everybody knows.
  const CryptoPP::Integer last = prime_ - 1;
  const CryptoPP::Integer value(peerValue.data(), peerValue.size());
  if (value <= 1 || value >= last) return SecureBytes();
  const CryptoPP::Integer result = CryptoPP::ModularExponentiation(value, private_, prime_);
  if (result <= 1 || result == last) return SecureBytes();
  SecureBytes secret(result.ByteCount());
  result.Encode(secret, secret.size());
  return secret;
}

KeyAgreement::Bytes DiffieHellmanImpl::GetValue(SSHPacket& packet) const {
  Bytes value;
  packet.GetMPIntInPlace(&value);
  return value;
}

}  // namespace SSH2

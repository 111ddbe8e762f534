/*
 * Keeps an Ed25519 private key as 64 bytes, the seed and then the public key, and signs with it.
 * Generate writes a new key in the stored form and passes it to ImportOpenSSHPrivate, so value_ is
 * assigned in one place, after the pair has been derived again from the seed and compared.
 */
#include "ssh/keys/EdDSAPrivateKey.h"

#include <algorithm>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/curves/Ed25519.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr size_t kSeedLength = 32, kPrivateLength = 64;

// The two strings that follow the name in ExportOpenSSHPrivate, for the key of this seed.
static void PutKeyOfSeed(SSHPacket& out, const uint8_t seed[kSeedLength]) {
  uint8_t publicKey[EdDSAPublicKey::kLength];
  SecureBytes privateKey(kPrivateLength);
  Ed25519CreateKeyPair(publicKey, privateKey.data(), seed);
  out.PutString(publicKey);
  out.PutString(privateKey);
}

bool EdDSAPrivateKey::Generate(int bits, const Progress&) {
  if (bits != 0 && bits != public_.GetBitSize()) return Fail(KeyError(msg::ParameterIncorrect));
  SecureBytes seed(kSeedLength);
  if (!Ed25519CreateSeed(seed.data())) return Fail(KeyError(msg::RandomSourceFailed));
  SSHPacket values(0, /*sensitive=*/true);
  values.PutString(GetAlgorithmName());
  PutKeyOfSeed(values, seed.data());
  return ImportOpenSSHPrivate(values);
}

bool EdDSAPrivateKey::ImportOpenSSHPrivate(SSHPacket& values) {
  SSHPacketNoThrowScope quiet(values);
  SSHPacket::Bytes name, value;
  if (!values.GetStringInPlace(&name) || AsText(name) != GetAlgorithmName()) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  // Taken before the reads below advance, so that both strings can be compared together with their
  // length prefixes.
  const SSHPacket::Bytes given = values.GetUnread();
  if (!public_.ImportValues(values) || !values.GetStringInPlace(&value) ||
      value.size() != kPrivateLength) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  // A signature that is made with another public key than the seed's gives the private one away.
  SSHPacket derived(0, /*sensitive=*/true);
  // The first 32 of the 64 bytes are the seed.
  PutKeyOfSeed(derived, value.data());
  // derived has 4 + 32 + 4 + 64 = 104 bytes. The reads above have shown that given has at least as
  // many; whatever follows isn't compared.
  if (!std::ranges::equal(derived.GetView(), given.first(derived.GetLength()))) {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  value_.Assign(value.data(), value.size());
  return true;
}

void EdDSAPrivateKey::ExportOpenSSHPrivate(SSHPacket& out) const {
  out.SetSensitive();
  public_.GetBlob(out);
  out.PutString(value_);
}

bool EdDSAPrivateKey::Sign(SSHPacket::Bytes data, SSHPacket& signature) {
  // Ed25519Sign gets the key as a bare pointer without a length, so a missing key must stop here.
  if (value_.empty()) return Fail(KeyError(msg::ParameterIncorrect));
  uint8_t value[64];
  Ed25519Sign(value, data.data(), data.size(), value_.data());
  signature.PutString(GetAlgorithmName());
  signature.PutString(value);
  return true;
}

}  // namespace SSH2

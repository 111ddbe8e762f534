/*
 * Generates, loads, saves and signs with DSA private keys, leaving the arithmetic to Crypto++.
 * Generate writes its new numbers in the OpenSSH layout and loads them through
 * ImportOpenSSHPrivate, so new and stored keys pass the same checks. Crypto++'s exceptions end in
 * Fail, in the handlers of the functions that can meet them.
 */
#include "ssh/keys/DSAPrivateKey.h"

#include <cryptopp/dsa.h>
#include <cryptopp/nbtheory.h>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using CryptoPP::Integer;

bool DSAPrivateKey::Generate(int bits, const Progress& progress) try {
  constexpr int kBits = 1024;
  // 0 asks for the default, which is also the only size accepted.
  if (bits != 0 && bits != kBits) return Fail(KeyError(msg::ParameterIncorrect));
  // Asked just once: the generation below can't be interrupted.
  if (progress && !progress()) return Fail(KeyError(msg::OperationAborted));
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));
  CryptoPP::DSA::PrivateKey key;
  key.GenerateRandomWithKeySize(*random, kBits);
  const auto& group = key.GetGroupParameters();
  const Integer& x = key.GetPrivateExponent();

  SSHPacket values(0, /*sensitive=*/true);
  values.PutString("ssh-dss");
  // The order p, q, g, y, x is the one the import reads; y is computed here as g^x mod p.
  for (const Integer& value : {group.GetModulus(), group.GetSubgroupOrder(), group.GetGenerator(),
                               group.ExponentiateBase(x), x}) {
    values.PutMPInt(value);
  }
  return ImportOpenSSHPrivate(values);
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

// The order of the group is checked, too: signatures under a wrong one give the private value away.
bool DSAPrivateKey::ImportOpenSSHPrivate(SSHPacket& values) try {
  SSHPacketNoThrowScope quiet(values);
  SSHPacket::Bytes name;
  Integer x;
  // Bound before ImportValues fills public_, so these must refer to its own members; copies would
  // keep the old values.
  const Integer &p = public_.GetP(), &q = public_.GetQ(), &g = public_.GetG();
  // The order matters, as each test relies on values read before it. With p = 23, q = 11 and g =
  // 4, x = 3 passes: 4^11 mod 23 is 1, and y is 18. x = 14 gives the same y but is refused, not
  // being below q.
  const bool isKey = values.GetStringInPlace(&name) && AsText(name) == "ssh-dss" &&
                     public_.ImportValues(values) && values.GetMPInt(&x) && x > 0 && x < q &&
                     CryptoPP::ModularExponentiation(g, q, p) == 1 &&
                     CryptoPP::ModularExponentiation(g, x, p) == public_.GetY();
  if (!isKey) return Fail(KeyError(msg::FileFormatIncorrect));
  x_ = x;
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

void DSAPrivateKey::ExportOpenSSHPrivate(SSHPacket& out) const {
  out.SetSensitive();
  public_.GetBlob(out);
  out.PutMPInt(x_);
}

bool DSAPrivateKey::Sign(SSHPacket::Bytes data, SSHPacket& signature) try {
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));
  const CryptoPP::DSA::Signer signer(public_.GetP(), public_.GetQ(), public_.GetG(), x_);
  // Holds r and s one after the other, each as long as q: 40 bytes for a q of 160 bits.
  std::vector<uint8_t> value(signer.SignatureLength());
  signer.SignMessage(*random, data.data(), data.size(), value.data());
  signature.PutString("ssh-dss");
  signature.PutString(value);
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

}  // namespace SSH2

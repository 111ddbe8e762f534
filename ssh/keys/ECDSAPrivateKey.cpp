/*
 * Makes, loads, saves and uses private keys on one curve, which public_ holds from construction
 * on. The exponent and the point in public_ belong together: Generate computes the point from the
 * exponent, and ImportOpenSSHPrivate accepts a pair only if the same computation gives the point
 * that was read. Crypto++ exceptions while generating, importing or signing become a stored error
 * and false.
 */
#include "ssh/keys/ECDSAPrivateKey.h"

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using CryptoPP::Integer;

bool ECDSAPrivateKey::Generate(int bits, const Progress&) try {
  const EllipticCurve& curve = public_.GetCurve();
  // 0 stands for the curve's own size.
  if (bits != 0 && bits != curve.bits) return Fail(KeyError(msg::ParameterIncorrect));
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));
  const CurveParameters& group = curve.getParameters();
  // Both bounds are included, which gives the same range that import accepts.
  exponent_.Randomize(*random, Integer::One(), group.GetSubgroupOrder() - 1);
  public_.SetPoint(group.ExponentiateBase(exponent_));
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

bool ECDSAPrivateKey::ImportOpenSSHPrivate(SSHPacket& values) try {
  SSHPacketNoThrowScope quiet(values);
  const CurveParameters& group = public_.GetCurve().getParameters();
  SSHPacket::Bytes name;
  Integer exponent;
  // The chain follows the order of the fields: algorithm, then curve and point, then exponent. The
  // costly multiplication comes last, for an exponent already known to be in range.
  const bool isKey = values.GetStringInPlace(&name) && AsText(name) == GetAlgorithmName() &&
                     public_.ImportValues(values) && values.GetMPInt(&exponent) && exponent > 0 &&
                     exponent < group.GetSubgroupOrder() &&
                     group.ExponentiateBase(exponent) == public_.GetPoint();
  if (!isKey) return Fail(KeyError(msg::FileFormatIncorrect));
  exponent_ = exponent;
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

void ECDSAPrivateKey::ExportOpenSSHPrivate(SSHPacket& out) const {
  out.SetSensitive();
  public_.GetBlob(out);
  out.PutMPInt(exponent_);
}

bool ECDSAPrivateKey::Sign(SSHPacket::Bytes data, SSHPacket& signature) try {
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));
  const auto signer = public_.GetCurve().createSigner(exponent_);
  std::vector<uint8_t> joined(signer->SignatureLength());
  signer->SignMessage(*random, data.data(), data.size(), joined.data());

  // The signer returns r and s joined at equal length, 32 bytes each for nistp256; the signature
  // carries them as two separate numbers.
  const SSHPacket::Bytes both = joined;
  SSHPacket numbers;
  numbers.PutMPIntBytes(both.first(both.size() / 2));
  numbers.PutMPIntBytes(both.last(both.size() / 2));
  signature.PutString(GetAlgorithmName());
  signature.PutPacket(numbers);
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

}  // namespace SSH2

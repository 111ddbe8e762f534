/*
 * Maps an algorithm name to an empty private key of the matching kind, ready to be generated or
 * imported into, and gives kinds without a version 1 answer their refusal.
 */
#include "ssh/keys/PrivateKey.h"

#include "ssh/keys/DSAPrivateKey.h"
#include "ssh/keys/ECDSAPrivateKey.h"
#include "ssh/keys/EdDSAPrivateKey.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/RSAPrivateKey.h"

namespace SSH2 {

bool PrivateKey::AnswerSsh1Challenge(SSHPacket::Bytes, SSHPacket::Bytes, SSHPacket&) {
  return Fail(KeyError(msg::AlgorithmNotSupported).With(GetAlgorithmName()));
}

std::unique_ptr<PrivateKey> CreatePrivateKey(const char* algorithm) {
  const std::string_view name = CutCertificateEnding(algorithm);
  if (name == "ssh-ed25519") return std::make_unique<EdDSAPrivateKey>();
  if (name == "ssh-rsa" || name == "rsa-sha2-256" || name == "rsa-sha2-512") {
    return std::make_unique<RSAPrivateKey>();
  }
  if (name == "ssh-dss") return std::make_unique<DSAPrivateKey>();
  // The bare name tells no curve, but the constructor needs one, so it starts with nistp256. Other
  // names must match a curve or give null.
  const bool isAnyCurve = name == "ecdsa-sha2";
  const EllipticCurve* curve = FindCurveByAlgorithm(isAnyCurve ? "ecdsa-sha2-nistp256" : name);
  return curve ? std::make_unique<ECDSAPrivateKey>(*curve) : nullptr;
}

}  // namespace SSH2

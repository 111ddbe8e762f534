/*
 * Signs data with a private key on a token and writes the result in SSH's form. SignOnToken looks
 * the algorithm up in kKinds, finds the key by its identifier, and then runs StartSigning and
 * FinishSigning as a pair: a successful signInit leaves an operation open in the session, which
 * the calls of sign then use. The table decides whether the token or this code makes the hash.
 * Nothing is appended to `out` before the whole signature is there.
 */
#include "ssh/pkcs11/TokenSignature.h"

#include <algorithm>

#include "CommonCrypto/Hasher.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/RsaMessage.h"

namespace SSH2 {

using namespace cryptoki;

namespace {

struct SignatureKind {
  std::string_view name;
  MechanismType mechanism;
  const char* ownHash;  // made here, for a mechanism that takes a digest
  const char* rsaName;  // for tokens that can't hash
};

// The RSA mechanisms here hash on the token and get the data itself. Those for DSA and ECDSA get a
// digest: for ecdsa-sha2-nistp384, the 48 bytes of SHA-384.
constexpr SignatureKind kKinds[] = {
    {"ssh-rsa", MechanismType::Sha1Rsa, nullptr, "ssh-rsa"},
    {"x509v3-sign-rsa", MechanismType::Sha1Rsa, nullptr, "ssh-rsa"},
    {"rsa-sha2-256", MechanismType::Sha256Rsa, nullptr, "rsa-sha2-256"},
    {"rsa2048-sha256", MechanismType::Sha256Rsa, nullptr, "rsa-sha2-256"},
    {"rsa-sha2-512", MechanismType::Sha512Rsa, nullptr, "rsa-sha2-512"},
    {"ssh-dss", MechanismType::Dsa, "sha1", nullptr},
    {"x509v3-sign-dss", MechanismType::Dsa, "sha1", nullptr},
    {"ecdsa-sha2-nistp256", MechanismType::Ecdsa, "sha256", nullptr},
    {"ecdsa-sha2-nistp384", MechanismType::Ecdsa, "sha384", nullptr},
    {"ecdsa-sha2-nistp521", MechanismType::Ecdsa, "sha512", nullptr},
};

// The signatures of RFC 6187 are named as their keys, without the «x509v3-».
const SignatureKind* FindKind(std::string_view algorithm) {
  for (const SignatureKind& kind : kKinds) {
    // «x509v3-ecdsa-sha2-nistp256» finds the plain entry, whose name then goes into the signature.
    // «x509v3-sign-rsa» has an entry of its own and keeps its name.
    if (algorithm == kind.name || algorithm == "x509v3-" + std::string(kind.name)) return &kind;
  }
  return nullptr;
}

// Answers the bytes that the token is to sign.
std::optional<TokenBytes> StartSigning(const TokenSession& session, Number key,
                                       const SignatureKind& kind, SSHPacket::Bytes data,
                                       VReportMessageParams& error) {
  Mechanism mechanism{kind.mechanism};
  TokenBytes input =
      kind.ownHash ? ComputeTokenDigest(kind.ownHash, data) : TokenBytes(data.begin(), data.end());
  Result result = session.functions->signInit(session.handle, &mechanism, key);
  // The token doesn't offer RSA together with this hash, so it gets a digest made here and only
  // does the RSA step. Other failures aren't tried again, and DSA and ECDSA have no rsaName to try
  // with.
  if (result == kMechanismInvalid && kind.rsaName) {
    mechanism.type = MechanismType::Rsa;
    input = EncodeDigestInfo(kind.rsaName, data);
    result = session.functions->signInit(session.handle, &mechanism, key);
  }
  if (!CheckCryptoki(key_step::kSignInit, result, error)) return {};
  return input;
}

bool FinishSigning(const TokenSession& session, const TokenBytes& input, TokenBytes& signature,
                   VReportMessageParams& error) {
  Number length = 0;
  const auto sign = [&](uint8_t* out) {
    return session.functions->sign(session.handle, input.data(), input.size(), out, &length);
  };
  // Without a buffer, sign only tells the length and leaves the operation open for the second
  // call.
  if (const Result result = sign(nullptr); result != kOk || length == kUnavailableLength) {
    error = CryptokiError(key_step::kSignatureLength, result);
    return false;
  }
  signature.resize(length);
  if (!CheckCryptoki(key_step::kSign, sign(signature.data()), error)) return false;
  // The first length may be more than the signature needs. Spare bytes at the end would shift the
  // middle, at which PutEcdsaNumbers cuts.
  signature.resize(std::min<size_t>(length, signature.size()));
  return true;
}

// A token gives r and s at the same fixed length.
void PutEcdsaNumbers(SSHPacket::Bytes signature, SSHPacket& out) {
  SSHPacket numbers;
  // For P-256, 64 bytes make two numbers of 32.
  numbers.PutMPIntBytes(signature.first(signature.size() / 2));
  numbers.PutMPIntBytes(signature.subspan(signature.size() / 2));
  out.PutPacket(numbers);
}

}  // namespace

TokenBytes ComputeTokenDigest(const char* hash, SSHPacket::Bytes data) {
  CryptUtils::Hasher hasher(hash);
  hasher.Update(data.data(), data.size());
  TokenBytes digest(hasher.GetDigestSize());
  (void)hasher.Final(digest.data(), digest.size());
  return digest;
}

bool SignOnToken(const TokenSession& session, const TokenBytes& id, std::string_view algorithm,
                 SSHPacket::Bytes data, SSHPacket& out, VReportMessageParams& error) {
  const SignatureKind* kind = FindKind(algorithm);
  if (!kind) {
    error = KeyError(msg::AlgorithmNotSupported).With(std::string(algorithm));
    return false;
  }
  const auto key = session.FindKeyObject(ObjectClass::PrivateKey, id, error);
  TokenBytes maySign;  // must be readable; the token itself checks its value
  if (!key || !session.ReadAttribute(*key, AttributeType::Sign, maySign, error)) return false;
  const auto input = StartSigning(session, *key, *kind, data, error);
  TokenBytes signature;
  if (!input || !FinishSigning(session, *input, signature, error)) return false;

  out.PutString(kind->name);
  // A DSA signature goes out uncut, since ssh-dss has r and s as raw bytes in one string.
  kind->mechanism == MechanismType::Ecdsa ? PutEcdsaNumbers(signature, out)
                                          : out.PutString(signature);
  return true;
}

}  // namespace SSH2

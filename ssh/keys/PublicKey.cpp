/*
 * Builds public keys from names and blobs, and compares and fingerprints them through their
 * encoded form. ReadPublicKey peeks at the name, lets CreatePublicKey choose the class and has
 * that object import the whole blob. Comparison and fingerprint go through GetPlainKey, so a
 * certificate counts as the key inside it.
 */
#include "ssh/keys/PublicKey.h"

#include <algorithm>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/Hex.h"
#include "ssh/keys/DSAPublicKey.h"
#include "ssh/keys/ECDSAPublicKey.h"
#include "ssh/keys/EdDSAPublicKey.h"
#include "ssh/keys/Fingerprints.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/OpenSSHCertificate.h"
#include "ssh/keys/RSAPublicKey.h"
#include "ssh/keys/X509PublicKey.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

const char* GetHashName(FingerprintType type) {
  switch (type) {
    case FingerprintType::MD5:
      return "md5";
    case FingerprintType::SHA1:
      return "sha1";
    case FingerprintType::SHA256:
      return "sha256";
  }
  return "";
}

VString PublicKey::GetFingerprint(FingerprintType type, FingerprintEncoding encoding) const {
  SSHPacket blob;
  GetPlainKey().GetBlob(blob);
  uint8_t digest[64];  // the longest that a Hasher makes
  // Goes in as the room in the buffer and comes back as the digest's length, for example 32 for
  // SHA-256; the encoders below depend on that.
  size_t length = sizeof digest;
  if (!ComputeDigest(blob.GetView().data(), blob.GetLength(), GetHashName(type), digest, &length)) {
    return {};
  }
  if (encoding == FingerprintEncoding::Base64) return Base64Codec::EncodeToString(digest, length);
  return VString(VBytesToHex(digest, length));
}

bool PublicKey::Equals(const PublicKey& other) const {
  SSHPacket blob;
  other.GetPlainKey().GetBlob(blob);
  // Two keys are equal when their plain blobs are, and the blob's leading name keeps different
  // kinds apart.
  return GetPlainKey().MatchesBlob(blob.GetView());
}

bool PublicKey::MatchesBlob(SSHPacket::Bytes blob) const {
  SSHPacket own;
  GetBlob(own);
  return std::ranges::equal(own.GetView(), blob);
}

// Parses the blob and compares what the parsed key writes itself, so differences in encoding
// vanish. An unreadable blob is simply no match, and its error is dropped.
bool PublicKey::MatchesBlobCompat(SSHPacket::Bytes blob) const {
  VReportMessageParams error;
  const auto other = ReadPublicKey(blob, error);
  return other && Equals(*other);
}

void PublicKey::AppendWarnings(VUnicodeString& text) const {
  if (!HasPublicExponentThree()) return;
  text.Append(VReportMessageParams(msg::KeyHasExponentThree).GetText());
}

static std::unique_ptr<PlainPublicKey> CreatePlainPublicKey(std::string_view name) {
  if (name == "ssh-ed25519") return std::make_unique<EdDSAPublicKey>();
  if (name == "ssh-rsa" || name == "rsa-sha2-256" || name == "rsa-sha2-512") {
    return std::make_unique<RSAPublicKey>();
  }
  if (name == "ssh-dss") return std::make_unique<DSAPublicKey>();
  const EllipticCurve* curve = FindCurveByAlgorithm(name);
  return curve ? std::make_unique<ECDSAPublicKey>(*curve) : nullptr;
}

std::unique_ptr<PublicKey> CreatePublicKey(const char* algorithm) {
  const std::string_view name = algorithm;
  if (name == X509PublicKey::kName) return std::make_unique<X509PublicKey>();
  const std::string_view plainName = CutCertificateEnding(name);
  auto key = CreatePlainPublicKey(plainName);
  // Equal names mean that no certificate ending was cut, as with "ssh-ed25519". Otherwise the
  // plain key becomes the inner key of a certificate.
  if (!key || plainName == name) return key;
  return std::make_unique<OpenSSHCertificate>(std::move(key));
}

std::unique_ptr<PublicKey> ReadPublicKey(SSHPacket::Bytes blob, VReportMessageParams& error) {
  SSHPacket packet = SSHPacket::View(blob);
  SSHPacketNoThrowScope quiet(packet);
  VUnicodeString name;
  if (!packet.GetUTF8String(name, true)) {
    error = KeyError(msg::HostKeyUnusable);
    return nullptr;
  }
  // ImportBlob expects the name at the front, so the packet is rewound after the peek.
  packet.SetReadPosition(0);
  auto key = CreatePublicKey(VString(name).c_str());
  if (!key) {
    error = KeyError(msg::AlgorithmNotSupported).With(name);
  } else if (!key->ImportBlob(packet)) {
    // The error has to be copied before reset destroys the key that owns it.
    error = key->GetLastError();
    key.reset();
  }
  return key;
}

}  // namespace SSH2

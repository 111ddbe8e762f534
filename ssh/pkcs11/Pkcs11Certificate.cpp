#include "ssh/pkcs11/Pkcs11Certificate.h"

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/client/X509Form.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/SubjectPublicKey.h"
#include "ssh/pkcs11/Pkcs11Messages.h"
#include "ssh/pkcs11/TokenPublicKey.h"

namespace SSH2 {

Pkcs11Certificate::Pkcs11Certificate(VUnknownPointer<Pkcs11Private> context,
                                     const Pkcs11StoreName& settings)
    : context_(std::move(context)),
      session_{context_->GetSession().functions, context_->GetSession().handle, &kKeyObjectSteps},
      object_(*context_->GetCurrentCertificate()),
      fields_(object_.der),
      options_(settings.options) {
  VReportMessageParams error;
  key_ = ReadKey(error);
  if (!key_) {
    Fail(error);
  } else if (!options_.rawKeys) {
    chain_ = CollectChain(object_.der, context_->GetCertificates());
  } else if (!settings.certificateFile.IsEmpty()) {
    ReadOpenSSHCertificate(settings.certificateFile);
  }
}

// Some tokens keep no public-key objects. Their certificates serve when they are signed with RSA
// and SHA-1, and for X.509 keys also with SHA-256.
static bool MayStandForKeyObject(const VString& signatureOid, bool isRawKey) {
  static constexpr const char* kOids[] = {"1.2.840.113549.1.1.1", "1.2.840.113549.1.1.5",
                                          "1.3.14.3.2.15", "1.3.14.3.2.29"};
  return std::ranges::any_of(kOids, [&](const char* oid) { return signatureOid == oid; }) ||
         (!isRawKey && signatureOid == "1.2.840.113549.1.1.11");
}

std::unique_ptr<PublicKey> Pkcs11Certificate::ReadKey(VReportMessageParams& error) const {
  constexpr int kNotRsaStep = 1790;  // in error messages, as those of CryptokiStep
  const auto object = session_.FindKeyObject(cryptoki::ObjectClass::PublicKey, object_.id, error);
  if (object) return ReadTokenPublicKey(session_, *object, error);
  if (!MayStandForKeyObject(fields_.signatureOid, options_.rawKeys)) return nullptr;
  auto key = ReadSubjectPublicKey(object_.der);
  if (key && key->GetAlgorithmName() == "ssh-rsa") return key;
  error = KeyError(msg::CertificateAlgorithmUnsupported, key_step::kFile, kNotRsaStep);
  return nullptr;
}

// A store has one OpenSSH certificate for all its keys, which counts for the key that it certifies.
void Pkcs11Certificate::ReadOpenSSHCertificate(const VUnicodeString& path) {
  VReportMessageParams ignored;
  const KeyStorePointer file = OpenKeyStore(path.c_str(), ignored);
  auto certificate = file && file->MoveNext() ? file->GetKey() : nullptr;
  if (certificate && certificate->Equals(*key_)) openSSHCertificate_ = std::move(certificate);
}

const PublicKey& Pkcs11Certificate::GetRawKey() const {
  return openSSHCertificate_ && showsOpenSSHCertificate_ ? *openSSHCertificate_ : *key_;
}

VString Pkcs11Certificate::ChooseX509Name() const {
  constexpr int kMostBitsForSha1 = 255 * 8;
  const VString plain = key_->GetAlgorithmName();
  const bool hasStandardNames = GetCompatibilityFlags() & kX509StandardNames;
  if (plain == "ssh-dss") return hasStandardNames ? "x509v3-ssh-dss" : "x509v3-sign-dss";
  if (plain != "ssh-rsa") return "x509v3-" + plain;
  if (GetCompatibilityFlags() & kX509Sha256Name) {
    return GetBitSize() > kMostBitsForSha1 ? "x509v3-rsa2048-sha256" : "x509v3-ssh-rsa";
  }
  return hasStandardNames ? "x509v3-ssh-rsa" : "x509v3-sign-rsa";
}

VString Pkcs11Certificate::GetAlgorithmName() const {
  return options_.rawKeys ? GetRawKey().GetAlgorithmName() : ChooseX509Name();
}

void Pkcs11Certificate::GetBlob(SSHPacket& out) const {
  if (options_.rawKeys) return GetRawKey().GetBlob(out);
  const VString name = ChooseX509Name();
  // Under the oldest names, the blob is the bare certificate.
  if (std::string_view(name).starts_with("x509v3-sign-")) return out.PutBytes(object_.der);
  out.PutString(name);
  out.PutUInt32(static_cast<uint32_t>(chain_.size()));
  for (const TokenBytes& certificate : chain_) out.PutString(certificate);
  out.PutUInt32(0);  // OCSP responses
}

bool Pkcs11Certificate::MatchesBlob(SSHPacket::Bytes blob) const {
  return PublicKey::MatchesBlob(blob) || (!options_.rawKeys && MatchesBlobCompat(blob));
}

bool Pkcs11Certificate::ImportBlob(SSHPacket&) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool Pkcs11Certificate::Verify(SSHPacket::Bytes, SSHPacket::Bytes) {
  return Fail(KeyError(msg::CallNotImplemented));
}

}  // namespace SSH2

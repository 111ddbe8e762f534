#pragma once

#include "ssh/client/ICertificate.h"
#include "ssh/pkcs11/CertificateFields.h"
#include "ssh/pkcs11/Pkcs11StoreName.h"
#include "ssh/pkcs11/X500Name.h"

namespace SSH2 {

// A certificate on a token, as a public key. It presents itself under the X.509 name that the
// compatibility flags choose (RFC 6187 and the drafts before it). A raw key presents itself as a
// plain SSH key instead, or with the OpenSSH certificate that its store was given for it.
class Pkcs11Certificate final : public PublicKey, public ICertificate {
 public:
  // Of the context's current certificate. A last error means that its key can't be used.
  Pkcs11Certificate(VUnknownPointer<Pkcs11Private> context, const Pkcs11StoreName& settings);

  // ---- As a key: Pkcs11Certificate.cpp. ----
  std::unique_ptr<PublicKey> Clone() const override { return key_->Clone(); }  // the plain key
  VString GetAlgorithmName() const override;
  bool HasPublicExponentThree() const override { return key_->HasPublicExponentThree(); }
  bool ImportBlob(SSHPacket& blob) override;
  void GetBlob(SSHPacket& out) const override;
  int GetBitSize() const override { return key_->GetBitSize(); }
  bool MatchesBlob(SSHPacket::Bytes blob) const override;
  void SetCertificateMode(bool on) override { showsOpenSSHCertificate_ = on; }
  const PublicKey& GetPlainKey() const override { return *key_; }
  bool Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) override;

  const TokenSession& GetSession() const { return session_; }
  const TokenBytes& GetId() const { return object_.id; }

  // ---- As a certificate: Pkcs11CertificateData.cpp. ----
  bool GetSubject(VUnicodeString& out) override;
  bool GetIssuer(VUnicodeString& out) override;
  bool GetSerialNumber(VUnicodeString& out) override;
  bool IsInValidityPeriod() override;
  // Of the whole certificate; hexadecimal digits are in upper case.
  VString GetFingerprint(FingerprintType type, FingerprintEncoding encoding) const override;

  std::optional<X500Name> GetSubjectName() { return ReadName(cryptoki::AttributeType::Subject); }
  std::optional<X500Name> GetIssuerName() { return ReadName(cryptoki::AttributeType::Issuer); }
  // No program calls this yet.
  bool GetValidityText(VUnicodeString& out) const;  // «1/31/2026 to 12/1/2027», in local time
  bool GetSerialNumberText(VUnicodeString& out, bool grouped);  // «01 A2 FF», or «01A2 FF»
  // A certificate without a serial number goes by its SHA-256 fingerprint.
  bool SerialTextEquals(std::wstring_view text);
  // The serial number is given with its last byte first. No program calls this yet.
  bool MatchesIssuerAndSerial(SSHPacket::Bytes serial, std::wstring_view issuer);
  // No program calls this yet.
  bool MatchesIssuerAndSerialEncoded(SSHPacket::Bytes serial, SSHPacket::Bytes issuer);

 private:
  std::unique_ptr<PublicKey> ReadKey(VReportMessageParams& error) const;
  void ReadOpenSSHCertificate(const VUnicodeString& path);
  const PublicKey& GetRawKey() const;
  VString ChooseX509Name() const;

  bool ReadAttribute(cryptoki::AttributeType type, TokenBytes& out);
  std::optional<X500Name> ReadName(cryptoki::AttributeType type);
  bool ReadSerialNumber(TokenBytes& out);
  bool HasSerialNumber(SSHPacket::Bytes reversed);

  const VUnknownPointer<Pkcs11Private> context_;  // keeps the provider initialised
  const TokenSession session_;
  const CertificateObject object_;
  const CertificateFields fields_;
  const KeyStoreOptions options_;
  std::vector<TokenBytes> chain_;
  std::shared_ptr<const PublicKey> key_, openSSHCertificate_;  // copies share them
  bool showsOpenSSHCertificate_ = true;
};

}  // namespace SSH2

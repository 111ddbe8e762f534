#pragma once

#include <string>
#include <vector>

#include "ssh/keys/PlainPublicKey.h"

namespace SSH2 {

// A certificate of OpenSSH for a key of any kind. What concerns the key, such as comparing,
// verifying and fingerprints, is left to the key in it.
class OpenSSHCertificate final : public PublicKey {
 public:
  // Takes the empty key that the certificate will be read into.
  explicit OpenSSHCertificate(std::unique_ptr<PlainPublicKey> key) : key_(std::move(key)) {}

  std::unique_ptr<PublicKey> Clone() const override;
  VString GetAlgorithmName() const override;
  bool HasPublicExponentThree() const override { return key_->HasPublicExponentThree(); }
  void SetSignatureAlgorithm(const char* name) override { key_->SetSignatureAlgorithm(name); }

  bool ImportBlob(SSHPacket& blob) override;
  void GetBlob(SSHPacket& out) const override;
  int GetBitSize() const override { return key_->GetBitSize(); }
  void SetCertificateMode(bool on) override { showsCertificate_ = on; }  // see PublicKey
  const PublicKey& GetPlainKey() const override { return *key_; }
  bool Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) override;

  // Whether it vouches for this host now: a host certificate, in its time, that names the host or
  // none at all, has no critical options, and is signed by its authority. Whether that authority
  // is trusted is for the caller to know. False leaves the reason as the last error.
  bool IsValidForHost(const char* host);
  // The key that signed it; null when it is of an unknown kind or itself a certificate.
  const PublicKey* GetAuthority() const { return authority_.get(); }

 private:
  enum class Type : uint32_t { User = 1, Host = 2 };

  bool ReadFields(SSHPacket& blob);

  const std::unique_ptr<PlainPublicKey> key_;
  bool showsCertificate_ = true;

  std::vector<uint8_t> blob_;
  size_t signedLength_ = 0;  // of the blob, up to the signature
  std::vector<uint8_t> signature_;
  Type type_{};
  std::vector<std::string> principals_;
  uint64_t validAfter_ = 0, validBefore_ = 0;  // seconds since 1970
  bool hasCriticalOptions_ = false;
  std::unique_ptr<PublicKey> authority_;
};

}  // namespace SSH2

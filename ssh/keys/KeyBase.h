#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/keys/KeyAttributes.h"

namespace SSH2 {

enum class FingerprintType { MD5 = 0, SHA1 = 2, SHA256 = 3 };
enum class FingerprintEncoding { Hexadecimal = 0, Base64 = 1 };

// What public and private keys share: attributes («Comment», options of authorized_keys, ...),
// looked up without regard to case, and the last failure.
class KeyBase {
 public:
  virtual ~KeyBase() = default;

  virtual VString GetAlgorithmName() const = 0;  // an RSA key is always "ssh-rsa"
  virtual bool HasPublicExponentThree() const { return false; }

  // Sets the signature name, and so its hash: "rsa-sha2-512". A certificate suffix is removed.
  virtual void SetSignatureAlgorithm(const char* name);
  // Whether an RSA key can sign under this name, which may be that of a certificate. So far, all
  // can. Other keys aren't asked.
  virtual bool SupportsSignatureAlgorithm(const char*) const { return true; }

  // Capability bits (IRemoteCapabilities.h) by which X.509 keys choose their name and signature.
  virtual void SetCompatibilityFlags(uint32_t word) { compatibilityFlags_ = word; }
  uint32_t GetCompatibilityFlags() const { return compatibilityFlags_; }

  bool GetAttribute(const wchar_t* name, VUnicodeString& out) const {
    return attributes_.Get(name, out);
  }
  void SetAttribute(const wchar_t* name, const wchar_t* value) {  // null removes it
    attributes_.Set(name, value);
  }
  const KeyAttributes& GetAttributes() const { return attributes_; }
  void AddMissingAttributes(const KeyAttributes& others) { attributes_.AddMissing(others); }
  void CopyAttributes(const KeyBase& other) { attributes_ = other.attributes_; }

  const VReportMessageParams& GetLastError() const { return lastError_; }

 protected:
  bool Fail(VReportMessageParams error);  // keeps it and answers false
  const VString& GetSignatureAlgorithm() const { return signatureAlgorithm_; }  // empty until set

 private:
  KeyAttributes attributes_;
  VString signatureAlgorithm_;
  uint32_t compatibilityFlags_ = 0;
  VReportMessageParams lastError_;
};

// What the names of OpenSSH certificate keys end in.
inline constexpr std::string_view kCertificateEnding = "-cert-v01@openssh.com";
std::string_view CutCertificateEnding(std::string_view algorithm);

}  // namespace SSH2

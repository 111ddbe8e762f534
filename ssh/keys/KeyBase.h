#pragma once

#include <map>
#include <optional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VStringArray.h"

namespace SSH2 {

enum class FingerprintType { MD5 = 0, SHA1 = 2, SHA256 = 3 };
enum class FingerprintEncoding { Hexadecimal = 0, Base64 = 1 };

// What public and private keys share: attributes («Comment», options of authorized_keys, ...), looked up
// without regard to case, and the last failure.
class KeyBase {
 public:
  virtual ~KeyBase() = default;

  virtual VString GetAlgorithmName() const = 0;  // an RSA key is always "ssh-rsa"
  virtual bool HasPublicExponentThree() const { return false; }
  // Names the signature, which also fixes its hash: "rsa-sha2-512". A certificate ending is cut.
  virtual void SetSignatureAlgorithm(const char* name) = 0;

  bool GetAttribute(const wchar_t* name, VUnicodeString& out) const;
  void SetAttribute(const wchar_t* name, const wchar_t* value);  // null removes it
  size_t GetAttributeCount() const { return attributes_.size(); }
  const std::pair<VUnicodeString, VUnicodeString>& GetAttributeAt(size_t index) const {
    return attributes_[index];
  }
  void CopyAttributes(const KeyBase& other) { attributes_ = other.attributes_; }

  const VReportMessageParams& GetLastError() const { return lastError_; }

 protected:
  bool Fail(VReportMessageParams error);  // keeps it and answers false

 private:
  std::vector<std::pair<VUnicodeString, VUnicodeString>> attributes_;
  VReportMessageParams lastError_;
};

}  // namespace SSH2

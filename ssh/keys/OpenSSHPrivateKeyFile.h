#pragma once

#include "ssh/keys/PrivateKeyFile.h"

namespace SSH2 {

struct PemFormat;

// The PEM files in which OpenSSH kept private keys before its own format. Nothing of an encrypted
// one can be read without the passphrase; its public key is taken from the «.pub» file beside it.
//
// The attribute «Format» tells callers that it is such a file. GetAttributeAt leaves it out, as a
// conversion copies all that it lists.
class OpenSSHPrivateKeyFile final : public PrivateKeyFile {
 public:
  explicit OpenSSHPrivateKeyFile(const wchar_t* path) : PrivateKeyFile(path) {}
  static bool Recognises(std::string_view contents);

  bool Parse(const VString& contents) override;
  bool NeedsPassphrase() const override { return PrivateKeyFile::NeedsPassphrase() && !publicKey_; }
  bool GetAttribute(const wchar_t* name, VUnicodeString& out) const override;
  bool CanSavePrivateKey() const override { return true; }
  bool SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase,
                      const char* cipher) override;

 protected:
  std::unique_ptr<PublicKey> ReadKey(size_t index) override;
  bool IsEncrypted() const override { return !cipher_.IsEmpty(); }
  std::unique_ptr<PrivateKey> Decipher(const VString& passphrase) override;

 private:
  bool ReadProtection(const KeyAttributes& headers);

  const PemFormat* format_ = nullptr;
  VString cipher_;  // empty for a key in clear
  std::vector<uint8_t> iv_;
  SecureBytes body_;
  std::unique_ptr<PublicKey> publicKey_;  // of the file beside an encrypted one
};

}  // namespace SSH2

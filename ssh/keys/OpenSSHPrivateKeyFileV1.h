#pragma once

#include "ssh/keys/Armour.h"
#include "ssh/keys/PrivateKeyFile.h"

namespace SSH2 {

// OpenSSH's own format of private keys, «openssh-key-v1». Its public key is in clear; the comment
// is known once the file was unlocked.
class OpenSSHPrivateKeyFileV1 : public PrivateKeyFile {
 public:
  static constexpr Armour kArmour = {"-----BEGIN OPENSSH PRIVATE KEY-----",
                                     "-----END OPENSSH PRIVATE KEY-----", Armour::Headers::None};

  explicit OpenSSHPrivateKeyFileV1(const wchar_t* path) : OpenSSHPrivateKeyFileV1(path, kArmour) {}
  static bool Recognises(std::string_view contents) { return BeginsWith(contents, kArmour); }

  bool Parse(const VString& contents) final;
  bool CanSavePrivateKey() const final { return true; }
  bool SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase, const char* cipher) final;

 protected:
  OpenSSHPrivateKeyFileV1(const wchar_t* path, const Armour& armour)
      : PrivateKeyFile(path), armour_(armour) {}

  bool IsEncrypted() const final { return cipher_ != "none"; }
  std::unique_ptr<PrivateKey> Decipher(const VString& passphrase) final;

 private:
  const Armour& armour_;
  VString cipher_ = "none";
  VString salt_;
  uint32_t rounds_ = 0;
  SecureBytes privatePart_;
};

// Tervox's own format: the bytes of openssh-key-v1, behind headers in clear.
class MarvossPrivateKeyFile final : public OpenSSHPrivateKeyFileV1 {
 public:
  static constexpr Armour kArmour = {"---- BEGIN MARVOSS SSH2 PRIVATE KEY ----",
                                     "---- END MARVOSS SSH2 PRIVATE KEY ----",
                                     Armour::Headers::BeforeBody};

  explicit MarvossPrivateKeyFile(const wchar_t* path) : OpenSSHPrivateKeyFileV1(path, kArmour) {}
  static bool Recognises(std::string_view contents) { return BeginsWith(contents, kArmour); }
};

}  // namespace SSH2

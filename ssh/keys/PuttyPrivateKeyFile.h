#pragma once

#include "ssh/keys/PrivateKeyFile.h"

namespace SSH2 {

// Private keys of PuTTY, in versions 2 and 3 of its format. They are only read.
class PuttyPrivateKeyFile final : public PrivateKeyFile {
 public:
  explicit PuttyPrivateKeyFile(const wchar_t* path) : PrivateKeyFile(path) {}
  static bool Recognises(std::string_view contents);

  bool Parse(const VString& contents) override;

 protected:
  bool IsEncrypted() const override { return encryption_ != "none"; }
  std::unique_ptr<PrivateKey> Decipher(const VString& passphrase) override;

 private:
  // How version 3 makes its keys from the passphrase.
  struct Argon2 {
    VString kind;
    uint32_t memory = 0;  // in KiB
    uint32_t passes = 0;
    uint32_t parallelism = 0;
    std::vector<uint8_t> salt;
  };
  struct Keys;

  bool ReadArgon2(std::string_view& text);
  bool DeriveKeys(std::string_view passphrase, Keys& keys);

  int version_ = 3;
  VString algorithm_, encryption_ = "none", comment_;  // as they are written, for the MAC
  Argon2 argon2_;
  SecureBytes blob_, privatePart_;
  std::vector<uint8_t> mac_;
};

}  // namespace SSH2

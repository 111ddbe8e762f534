#pragma once

#include "ssh/keys/PrivateKeyFile.h"

namespace SSH2 {

// RSA keys of protocol version 1: the classic binary file, and Tervox's own, which has the same
// bytes and their CRC-32 in Base64. They are only read.
class MarvossSSH1PrivateKeyFile final : public PrivateKeyFile {
 public:
  explicit MarvossSSH1PrivateKeyFile(const wchar_t* path) : PrivateKeyFile(path) {}
  static bool Recognises(std::string_view contents);

  bool Parse(const VString& contents) override;

 protected:
  bool IsEncrypted() const override { return cipher_ != 0; }
  std::unique_ptr<PrivateKey> Decipher(const VString& passphrase) override;

 private:
  bool ParseClassic(SSHPacket::Bytes bytes);

  uint8_t cipher_ = 0;
  SecureBytes modulus_, exponent_, privatePart_;
};

}  // namespace SSH2

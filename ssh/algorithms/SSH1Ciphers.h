#pragma once

#include <cryptopp/blowfish.h>
#include <cryptopp/des.h>

#include "ssh/algorithms/ModeCipher.h"

namespace SSH1 {

// Three whole passes of DES, each with its own key, IV and chaining: encrypt, decrypt, encrypt.
class Cipher3DES final : public SSH2::Cipher {
 public:
  size_t GetBlockSize() const override { return 8; }
  size_t GetKeyLength() const override { return 24; }
  size_t GetIVLength() const override { return 24; }
  void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void Encrypt(uint8_t* data, size_t length) override;
  void Decrypt(uint8_t* data, size_t length) override;
  bool IsCbc() const override { return true; }

 private:
  using Pass = SSH2::CbcCipher<CryptoPP::DES>;

  Pass first_{8};
  Pass second_{8};
  Pass third_{8};
};

// Blowfish that takes its words with the low byte first.
class CipherBlowfish final : public SSH2::CbcCipher<CryptoPP::Blowfish> {
 public:
  using CbcCipher::CbcCipher;
  void Encrypt(uint8_t* data, size_t length) override;
  void Decrypt(uint8_t* data, size_t length) override;
};

}  // namespace SSH1

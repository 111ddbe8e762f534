#pragma once

#include <cryptopp/cryptlib.h>

#include <memory>

#include "ssh/algorithms/Cipher.h"

namespace SSH2 {

// AES in Galois/counter mode (RFC 5647). The length travels in clear and is authenticated.
class CipherAesGcm final : public Cipher {
 public:
  explicit CipherAesGcm(size_t keyLength) : keyLength_(keyLength) {}

  size_t GetBlockSize() const override { return 16; }
  size_t GetKeyLength() const override { return keyLength_; }
  size_t GetIVLength() const override { return sizeof iv_; }
  size_t GetTagLength() const override { return 16; }
  void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void Seal(uint32_t sequence, uint8_t* packet, size_t length, uint8_t* tag) override;
  bool Open(uint32_t sequence, uint8_t* packet, size_t length, const uint8_t* tag) override;

 private:
  void SetKey(std::unique_ptr<CryptoPP::AuthenticatedSymmetricCipher> cipher, const uint8_t* iv,
              const uint8_t* key);
  void AdvanceIV();

  const size_t keyLength_;
  uint8_t iv_[12];  // 4 fixed bytes and a counter of packets, whatever their sequence numbers
  std::unique_ptr<CryptoPP::AuthenticatedSymmetricCipher> cipher_;
};

}  // namespace SSH2

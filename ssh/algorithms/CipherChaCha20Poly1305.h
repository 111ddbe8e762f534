#pragma once

#include "CommonCrypto/primitives/ChaCha20.h"
#include "ssh/algorithms/Cipher.h"

namespace SSH2 {

// "chacha20-poly1305@openssh.com". The length has a key of its own, so that it can be read before
// the whole packet has come.
class CipherChaCha20Poly1305 final : public Cipher {
 public:
  size_t GetBlockSize() const override { return 8; }
  size_t GetKeyLength() const override { return 64; }
  size_t GetIVLength() const override { return 0; }
  size_t GetTagLength() const override { return 16; }
  void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) override;
  void Seal(uint32_t sequence, uint8_t* packet, size_t length, uint8_t* tag) override;
  uint32_t DecryptLength(uint32_t sequence, const uint8_t* lengthBytes) override;
  bool Open(uint32_t sequence, uint8_t* packet, size_t length, const uint8_t* tag) override;

 private:
  void ComputeTag(uint32_t sequence, const uint8_t* packet, size_t length, uint8_t tag[16]);
  void CryptText(uint32_t sequence, uint8_t* packet, size_t length);

  ChaCha20State packetCipher_;
  ChaCha20State lengthCipher_;
};

}  // namespace SSH2

/*
 * Adapts a Crypto++ cipher mode to the Cipher interface, working in place on the caller's buffer.
 * A key must be set before data is processed, since cipher_ stays null until then, and setting one
 * fixes the direction. Later calls run on from the chaining block or counter that the last call
 * left, so data must pass through in its order on the wire.
 */
#pragma once

#include <cryptopp/cryptlib.h>
#include <cryptopp/modes.h>

#include <memory>

#include "ssh/algorithms/Cipher.h"

namespace SSH2 {

// A cipher of Crypto++ that runs on from packet to packet. `Mode` names its two directions.
template <class Mode, size_t kBlockSize, size_t kIVLength>
class ModeCipher : public Cipher {
 public:
  explicit ModeCipher(size_t keyLength) : keyLength_(keyLength) {}

  size_t GetBlockSize() const override { return kBlockSize; }
  size_t GetKeyLength() const override { return keyLength_; }
  size_t GetIVLength() const override { return kIVLength; }
  void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) override {
    SetKey(std::make_unique<typename Mode::Encryption>(), iv, key);
  }
  void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) override {
    SetKey(std::make_unique<typename Mode::Decryption>(), iv, key);
  }
  // With CBC the length must be a whole number of blocks, as Crypto++ pads nothing here.
  void Encrypt(uint8_t* data, size_t length) override { cipher_->ProcessData(data, data, length); }
  void Decrypt(uint8_t* data, size_t length) override { cipher_->ProcessData(data, data, length); }

 private:
  void SetKey(std::unique_ptr<CryptoPP::SymmetricCipher> cipher, const uint8_t* iv,
              const uint8_t* key) {
    cipher_ = std::move(cipher);
    // A mode without an IV is keyed by the key alone, and iv isn't read.
    if (kIVLength > 0) {
      cipher_->SetKeyWithIV(key, keyLength_, iv, kIVLength);
    } else {
      cipher_->SetKey(key, keyLength_);
    }
  }

  const size_t keyLength_;
  std::unique_ptr<CryptoPP::SymmetricCipher> cipher_;
};

// The IV is one block long: 8 bytes for DES, 16 for AES.
template <class Block>
class CbcCipher : public ModeCipher<CryptoPP::CBC_Mode<Block>, Block::BLOCKSIZE, Block::BLOCKSIZE> {
 public:
  using CbcCipher::ModeCipher::ModeCipher;
  bool IsCbc() const override { return true; }
};

// The IV is the first counter (RFC 4344).
template <class Block>
using CtrCipher = ModeCipher<CryptoPP::CTR_Mode<Block>, Block::BLOCKSIZE, Block::BLOCKSIZE>;

}  // namespace SSH2

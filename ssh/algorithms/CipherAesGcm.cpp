/*
 * Encrypts and authenticates whole packets in place with the AES-GCM of Crypto++, passing the
 * length field as additional data. Each packet uses up one IV, even one whose tag is wrong, so
 * both sides stay in step only if they process the same packets in the same order.
 */
#include "ssh/algorithms/CipherAesGcm.h"

#include <cryptopp/aes.h>
#include <cryptopp/gcm.h>
#include <string.h>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

using CryptoPP::AES;
using CryptoPP::GCM;

void CipherAesGcm::SetEncryptionKey(const uint8_t* iv, const uint8_t* key) {
  SetKey(std::make_unique<GCM<AES>::Encryption>(), iv, key);
}

void CipherAesGcm::SetDecryptionKey(const uint8_t* iv, const uint8_t* key) {
  SetKey(std::make_unique<GCM<AES>::Decryption>(), iv, key);
}

void CipherAesGcm::SetKey(std::unique_ptr<CryptoPP::AuthenticatedSymmetricCipher> cipher,
                          const uint8_t* iv, const uint8_t* key) {
  cipher_ = std::move(cipher);
  cipher_->SetKeyWithIV(key, keyLength_, iv, sizeof iv_);
  // Seal and Open pass this copy with each packet, so it decides the IV, not the state inside
  // cipher_.
  memcpy(iv_, iv, sizeof iv_);
}

// Counts big-endian in the last eight bytes: ...00 FF becomes ...01 00. The first four bytes don't
// change, even when the counter wraps to 0.
void CipherAesGcm::AdvanceIV() {
  StoreBig(iv_ + 4, LoadBig<uint64_t>(iv_ + 4) + 1);
}

void CipherAesGcm::Seal(uint32_t, uint8_t* packet, size_t length, uint8_t* tag) {
  uint8_t* text = packet + kLengthSize;
  // Of a `length` of 36, 4 bytes are only authenticated and 32 encrypted. A `length` below 4 would
  // make the subtraction wrap.
  cipher_->EncryptAndAuthenticate(text, tag, GetTagLength(), iv_, sizeof iv_, packet, kLengthSize,
                                  text, length - kLengthSize);
  AdvanceIV();
}

bool CipherAesGcm::Open(uint32_t, uint8_t* packet, size_t length, const uint8_t* tag) {
  uint8_t* text = packet + kLengthSize;
  const bool fits = cipher_->DecryptAndVerify(text, tag, GetTagLength(), iv_, sizeof iv_, packet,
                                              kLengthSize, text, length - kLengthSize);
  AdvanceIV();
  return fits;
}

}  // namespace SSH2

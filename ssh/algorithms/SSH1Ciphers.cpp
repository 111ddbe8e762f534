/*
 * Builds triple DES from three DES passes over the whole buffer, and fits Blowfish to the other
 * byte order by swapping around the CBC step. Keys must be set for the direction that is then
 * used, since every pass is keyed for one direction.
 */
#include "ssh/algorithms/SSH1Ciphers.h"

#include <algorithm>

namespace SSH1 {

// Key and IV are 24 bytes each; the passes take bytes 0-7, 8-15 and 16-23.
void Cipher3DES::SetEncryptionKey(const uint8_t* iv, const uint8_t* key) {
  first_.SetEncryptionKey(iv, key);
  second_.SetDecryptionKey(iv + 8, key + 8);
  third_.SetEncryptionKey(iv + 16, key + 16);
}

void Cipher3DES::SetDecryptionKey(const uint8_t* iv, const uint8_t* key) {
  first_.SetDecryptionKey(iv, key);
  second_.SetEncryptionKey(iv + 8, key + 8);
  third_.SetDecryptionKey(iv + 16, key + 16);
}

void Cipher3DES::Encrypt(uint8_t* data, size_t length) {
  first_.Encrypt(data, length);
  second_.Decrypt(data, length);
  third_.Encrypt(data, length);
}

// Undoes the passes from last to first.
void Cipher3DES::Decrypt(uint8_t* data, size_t length) {
  third_.Decrypt(data, length);
  second_.Encrypt(data, length);
  first_.Decrypt(data, length);
}

// Turns 01 02 03 04 into 04 03 02 01; a tail under 4 bytes stays as it is.
static void ReverseWords(uint8_t* data, size_t length) {
  for (size_t i = 0; i + 4 <= length; i += 4) std::reverse(data + i, data + i + 4);
}

void CipherBlowfish::Encrypt(uint8_t* data, size_t length) {
  ReverseWords(data, length);
  CbcCipher::Encrypt(data, length);
  ReverseWords(data, length);
}

void CipherBlowfish::Decrypt(uint8_t* data, size_t length) {
  ReverseWords(data, length);
  CbcCipher::Decrypt(data, length);
  ReverseWords(data, length);
}

}  // namespace SSH1

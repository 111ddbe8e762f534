/*
 * Fallbacks for ciphers that override only one of the two pairs: the other pair ends the process,
 * and the length is read as unencrypted big-endian.
 */
#include "ssh/algorithms/Cipher.h"

#include <cstdlib>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace SSH2 {

void Cipher::Encrypt(uint8_t*, size_t) {
  std::abort();
}

void Cipher::Decrypt(uint8_t*, size_t) {
  std::abort();
}

uint32_t Cipher::DecryptLength(uint32_t, const uint8_t* lengthBytes) {
  return LoadBig<uint32_t>(lengthBytes);
}

void Cipher::Seal(uint32_t, uint8_t*, size_t, uint8_t*) {
  std::abort();
}

bool Cipher::Open(uint32_t, uint8_t*, size_t, const uint8_t*) {
  std::abort();
}

}  // namespace SSH2

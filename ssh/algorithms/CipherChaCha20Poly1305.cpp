/*
 * Protects packets with two ChaCha20 keys, one for the length field and one for the text, and with
 * a Poly1305 tag over the encrypted bytes of both. The sequence number is the nonce, so packets
 * don't depend on earlier ones, but a number must not recur under the same key. Seal encrypts
 * before it computes the tag, and Open checks the tag before it decrypts.
 */
#include "ssh/algorithms/CipherChaCha20Poly1305.h"

#include <string.h>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Poly1305.h"

namespace SSH2 {

void CipherChaCha20Poly1305::SetEncryptionKey(const uint8_t*, const uint8_t* key) {
  ChaCha20KeySetup(packetCipher_, key, 32);
  ChaCha20KeySetup(lengthCipher_, key + 32, 32);
}

// Both directions XOR the same key stream, so their setup is the same.
void CipherChaCha20Poly1305::SetDecryptionKey(const uint8_t* iv, const uint8_t* key) {
  SetEncryptionKey(iv, key);
}

static void SetSequence(ChaCha20State& state, uint32_t sequence) {
  uint8_t nonce[8];
  StoreBig<uint64_t>(nonce, sequence);
  ChaCha20SetNonce(state, nonce);
}

// The first block of the packet's stream gives the key of its tag, the text begins at the second.
void CipherChaCha20Poly1305::ComputeTag(uint32_t sequence, const uint8_t* packet, size_t length,
                                        uint8_t tag[16]) {
  // Encrypting zeros yields the bare key stream, which becomes the Poly1305 key of this one
  // packet.
  uint8_t key[32] = {};
  SetSequence(packetCipher_, sequence);
  ChaCha20Crypt(packetCipher_, key, key, sizeof key);
  Poly1305Auth(tag, packet, length, key);
  explicit_bzero(key, sizeof key);
}

void CipherChaCha20Poly1305::CryptText(uint32_t sequence, uint8_t* packet, size_t length) {
  SetSequence(packetCipher_, sequence);
  // Block 0 went into the tag's key. Using it for the text too would reveal that key to whoever
  // knows the text.
  ChaCha20SetCounter(packetCipher_, 1);
  ChaCha20Crypt(packetCipher_, packet + kLengthSize, packet + kLengthSize, length - kLengthSize);
}

void CipherChaCha20Poly1305::Seal(uint32_t sequence, uint8_t* packet, size_t length, uint8_t* tag) {
  SetSequence(lengthCipher_, sequence);
  ChaCha20Crypt(lengthCipher_, packet, packet, kLengthSize);
  CryptText(sequence, packet, length);
  ComputeTag(sequence, packet, length, tag);
}

uint32_t CipherChaCha20Poly1305::DecryptLength(uint32_t sequence, const uint8_t* lengthBytes) {
  // Decrypts into a copy, because Open needs the length field still encrypted to compute the tag.
  uint8_t clear[kLengthSize];
  SetSequence(lengthCipher_, sequence);
  ChaCha20Crypt(lengthCipher_, lengthBytes, clear, sizeof clear);
  return LoadBig<uint32_t>(clear);
}

bool CipherChaCha20Poly1305::Open(uint32_t sequence, uint8_t* packet, size_t length,
                                  const uint8_t* tag) {
  uint8_t expected[16];
  ComputeTag(sequence, packet, length, expected);
  if (!Poly1305Verify(expected, tag)) return false;
  // Skips the length field, which therefore stays encrypted in the packet.
  CryptText(sequence, packet, length);
  return true;
}

}  // namespace SSH2

#pragma once

#include <cstddef>
#include <cstdint>

namespace SSH2 {

inline constexpr size_t kLengthSize = 4;  // of the length field that every packet begins with

// A cipher of one direction, in place.
//
// A packet is encoded as: uint32 length, byte padding length, payload, padding, tag. An AEAD cipher
// processes it whole, with Seal and Open. Any other cipher uses Encrypt and Decrypt on whole blocks
// and keeps its chaining state between calls. Under an encrypt-then-MAC code, the length isn't
// encrypted. Calling the wrong pair aborts the process, because the packet would be sent
// unencrypted.
class Cipher {
 public:
  virtual ~Cipher() = default;
  virtual size_t GetBlockSize() const = 0;
  virtual size_t GetKeyLength() const = 0;
  virtual size_t GetIVLength() const = 0;
  // Takes as many bytes from each as the lengths above say.
  virtual void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) = 0;
  virtual void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) = 0;

  virtual void Encrypt(uint8_t* data, size_t length);
  virtual void Decrypt(uint8_t* data, size_t length);
  // If so, the answer to a changed packet could tell an attacker what a block deciphers to.
  virtual bool IsCbc() const { return false; }

  // The length field of a packet whose length isn't part of the first block: sent by an AEAD cipher
  // or under an encrypt-then-MAC code. The bytes stay as they are, and nothing has verified
  // the length yet.
  virtual uint32_t DecryptLength(uint32_t sequence, const uint8_t* lengthBytes);

  // AEAD ciphers only. `packet` begins with the length field, which `length` includes.
  virtual size_t GetTagLength() const { return 0; }  // not 0: an AEAD cipher, used without a MAC
  virtual void Seal(uint32_t sequence, uint8_t* packet, size_t length, uint8_t* tag);
  // False, with the packet in an undefined state, if the tag is wrong.
  virtual bool Open(uint32_t sequence, uint8_t* packet, size_t length, const uint8_t* tag);
};

}  // namespace SSH2

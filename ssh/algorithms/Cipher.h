#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace SSH2 {

// A cipher of one direction. It works on whole blocks, in place, and keeps its chaining from call to
// call.
//
// A packet is encoded as: uint32 length, byte padding length, payload, padding, tag. With a length that
// isn't part of the block-aligned region (AEAD ciphers, encrypt-then-MAC), the four length bytes go
// through EncryptLength and DecryptLength; else they are the beginning of the first block.
class Cipher {
 public:
  virtual ~Cipher() = default;
  virtual size_t GetBlockSize() const = 0;
  virtual size_t GetKeyLength() const = 0;
  virtual size_t GetIVLength() const = 0;
  // Takes as many bytes from each as the lengths above say.
  virtual void SetEncryptionKey(const uint8_t* iv, const uint8_t* key) = 0;
  virtual void SetDecryptionKey(const uint8_t* iv, const uint8_t* key) = 0;

  virtual void Encrypt(uint8_t* data, size_t length) = 0;
  virtual void Decrypt(uint8_t* data, size_t length) = 0;
  // Whether a decrypted block tells an attacker something before its tag was checked.
  virtual bool IsCbc() const { return false; }

  // AEAD ciphers only. `packet` begins with the four length bytes; `length` counts them too.
  virtual size_t GetTagLength() const { return 0; }  // not 0: an AEAD cipher, used without a MAC
  virtual uint32_t DecryptLength(uint32_t sequence, const uint8_t* lengthBytes);
  virtual void Seal(uint32_t sequence, uint8_t* packet, size_t length, uint8_t* tag);
  // False, with the packet in an undefined state, when the tag doesn't fit.
  virtual bool Open(uint32_t sequence, uint8_t* packet, size_t length, const uint8_t* tag);
};

}  // namespace SSH2

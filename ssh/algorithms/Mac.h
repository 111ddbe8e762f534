#pragma once

#include <cstddef>
#include <cstdint>

namespace SSH2 {

// A message authentication code of one direction. HMACs cover the packet's sequence number and the
// bytes; UMAC takes the number as its nonce.
class Mac {
 public:
  static constexpr size_t kLongestTag = 64;

  explicit Mac(bool encryptThenMac) : encryptThenMac_(encryptThenMac) {}
  virtual ~Mac() = default;
  virtual size_t GetKeyLength() const = 0;
  virtual size_t GetTagLength() const = 0;
  virtual void SetKey(const uint8_t* key, size_t length) = 0;
  virtual void Compute(uint32_t sequence, const uint8_t* data, size_t length, uint8_t* tag) = 0;
  // In constant time.
  bool Verify(uint32_t sequence, const uint8_t* data, size_t length, const uint8_t* tag);

  // The tag covers the ciphertext, and the length travels in clear.
  bool IsEncryptThenMac() const { return encryptThenMac_; }

 private:
  const bool encryptThenMac_;
};

}  // namespace SSH2

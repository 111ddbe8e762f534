// The Blowfish block cipher, with the key schedule steps that bcrypt adds to it. Blocks are two
// 32-bit halves; the caller converts them from and to bytes.

#pragma once

#include <cstdint>
#include <span>

class Blowfish {
 public:
  // The state that every key schedule starts from. Wiped at the end.
  Blowfish();
  ~Blowfish();

  // The ordinary key schedule: after construction it sets the key, any length of 1 byte or more.
  // bcrypt repeats it on the same state.
  void Expand0State(std::span<const uint8_t> key);

  // The same, with `data` worked in. Neither is empty.
  void ExpandState(std::span<const uint8_t> data, std::span<const uint8_t> key);

  void Encipher(uint32_t& left, uint32_t& right) const;
  void Decipher(uint32_t& left, uint32_t& right) const;

 private:
  void MixKey(std::span<const uint8_t> key);

  // Replaces the whole state by a running block, enciphered over and over after each `mix`.
  template <typename Mix>
  void Refill(Mix mix);

  uint32_t Scramble(uint32_t half) const;

  uint32_t subkeys_[18];
  uint32_t boxes_[4][256];
};

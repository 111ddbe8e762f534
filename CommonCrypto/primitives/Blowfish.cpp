/*
 * Keeps a cipher state of 18 subkeys and four boxes of 256 words, which starts out as digits of
 * pi. Both key schedules first XOR the key into the subkeys, then let Refill overwrite the state
 * with the cipher's own output. Encipher and Decipher just read the state, so a key must be set
 * before them.
 */
#include "CommonCrypto/primitives/Blowfish.h"

#include <string.h>

#include <utility>

#include "CommonCrypto/primitives/BlowfishPi.h"

namespace {

// Reads bytes as big-endian words, from the start again after the last.
class CyclicWords {
 public:
  explicit CyclicWords(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  uint32_t Next() {
    uint32_t word = 0;
    for (int i = 0; i < 4; ++i) {
      word = word << 8 | bytes_[position_];
      // Wraps after the read, so an empty span would already fail here. The bytes 01 02 03 give
      // 01020301, then 02030102.
      if (++position_ == bytes_.size()) position_ = 0;
    }
    return word;
  }

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
};

}  // namespace

Blowfish::Blowfish() {
  memcpy(subkeys_, kPiDigits, sizeof subkeys_);
  memcpy(boxes_, kPiDigits + 18, sizeof boxes_);
}

Blowfish::~Blowfish() {
  explicit_bzero(this, sizeof *this);
}

void Blowfish::Expand0State(std::span<const uint8_t> key) {
  MixKey(key);
  Refill([](uint32_t&, uint32_t&) {});
}

void Blowfish::ExpandState(std::span<const uint8_t> data, std::span<const uint8_t> key) {
  MixKey(key);
  CyclicWords words(data);
  // Captured by reference, so that the position in `data` runs on from the subkeys into the boxes.
  Refill([&words](uint32_t& left, uint32_t& right) {
    left ^= words.Next();
    right ^= words.Next();
  });
}

void Blowfish::MixKey(std::span<const uint8_t> key) {
  CyclicWords words(key);
  for (uint32_t& subkey : subkeys_) subkey ^= words.Next();
}

template <typename Mix>
void Blowfish::Refill(Mix mix) {
  uint32_t left = 0, right = 0;
  const auto refill = [&](std::span<uint32_t> words) {
    for (size_t i = 0; i < words.size(); i += 2) {
      mix(left, right);
      // Reads the very words that this loop replaces, so each pair depends on all pairs before it
      // and the order is fixed.
      Encipher(left, right);
      words[i] = left;
      words[i + 1] = right;
    }
  };
  refill(subkeys_);
  for (auto& box : boxes_) refill(box);
}

inline uint32_t Blowfish::Scramble(uint32_t half) const {
  return ((boxes_[0][half >> 24] + boxes_[1][half >> 16 & 0xff]) ^ boxes_[2][half >> 8 & 0xff]) +
         boxes_[3][half & 0xff];
}

void Blowfish::Encipher(uint32_t& left, uint32_t& right) const {
  uint32_t l = left ^ subkeys_[0], r = right;
  // Two rounds a pass, with the halves changing roles instead of places; the exchange that remains
  // is made in the last two assignments.
  for (int round = 1; round <= 16; round += 2) {
    r ^= Scramble(l) ^ subkeys_[round];
    l ^= Scramble(r) ^ subkeys_[round + 1];
  }
  left = r ^ subkeys_[17];
  right = l;
}

// Takes the subkeys in reverse, which undoes Encipher, as Scramble itself never needs inverting.
void Blowfish::Decipher(uint32_t& left, uint32_t& right) const {
  uint32_t l = left ^ subkeys_[17], r = right;
  for (int round = 16; round >= 1; round -= 2) {
    r ^= Scramble(l) ^ subkeys_[round];
    l ^= Scramble(r) ^ subkeys_[round - 1];
  }
  left = r ^ subkeys_[0];
  right = l;
}

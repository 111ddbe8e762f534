// The inverse cipher. UMAC only encrypts, so no packet passes through here.

#include <string.h>
#ifdef __x86_64__
#include <wmmintrin.h>
#endif

#include "CommonCrypto/primitives/Aes.h"
#include "CommonCrypto/primitives/AesBox.h"

namespace {

constexpr auto kInverseBox = [] {
  std::array<uint8_t, 256> box{};
  // The box maps no two bytes to the same value, so every entry gets filled.
  for (int i = 0; i < 256; ++i) box[aes::kBox[i]] = static_cast<uint8_t>(i);
  return box;
}();

// Adds up the doublings of `value` that the bits of `factor` select: 11 is 8 + 2 + 1. Addition in
// this field is XOR.
uint8_t Multiply(uint8_t value, int factor) {
  uint8_t product = 0;
  for (; factor != 0; factor >>= 1, value = aes::Double(value)) {
    if (factor & 1) product ^= value;
  }
  return product;
}

// Byte i of a block lies in row i % 4 and column i / 4.
void DecryptByTables(const uint8_t (*keys)[16], int rounds, const uint8_t* in, uint8_t* out) {
  constexpr int kUnmix[4] = {14, 11, 13, 9};
  uint8_t state[16];
  // `in` is read completely before `out` is written, so both may be the same block.
  for (int i = 0; i < 16; ++i) state[i] = in[i] ^ keys[rounds][i];
  for (int round = rounds - 1;; --round) {
    // Undoes the shift of the rows: row r comes from r columns to the left, so byte 1 is taken
    // from byte 13. `out` serves as the scratch block between rounds.
    for (int i = 0; i < 16; ++i)
      out[i] = kInverseBox[state[(i + 12 * (i % 4)) % 16]] ^ keys[round][i];
    // Encryption adds round key 0 without mixing, so there is nothing to unmix here.
    if (round == 0) break;
    for (int i = 0; i < 16; ++i) {
      state[i] = 0;
      for (int j = 0; j < 4; ++j) state[i] ^= Multiply(out[i / 4 * 4 + (i + j) % 4], kUnmix[j]);
    }
  }
  explicit_bzero(state, sizeof state);
}

#ifdef __x86_64__
[[gnu::target("aes")]] void DecryptByInstructions(const uint8_t (*keys)[16], int rounds,
                                                  const uint8_t* in, uint8_t* out) {
  __m128i block, key;
  memcpy(&block, in, sizeof block);
  for (int round = rounds; round >= 0; --round) {
    memcpy(&key, keys[round], sizeof key);
    // _mm_aesdec_si128 unmixes the block before it adds the key. The schedule is made for
    // encryption, so the middle keys must be unmixed too; the first and last are used as they are.
    block = round == rounds ? block ^ key
            : round > 0     ? _mm_aesdec_si128(block, _mm_aesimc_si128(key))
                            : _mm_aesdeclast_si128(block, key);
  }
  memcpy(out, &block, sizeof block);
}
#endif

}  // namespace

void Aes::DecryptBlock(const uint8_t in[16], uint8_t out[16]) const {
#ifdef __x86_64__
  if (engine_ == Engine::Instructions) return DecryptByInstructions(schedule_, rounds_, in, out);
#endif
  DecryptByTables(schedule_, rounds_, in, out);
}

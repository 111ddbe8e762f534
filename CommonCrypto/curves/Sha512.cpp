/*
 * Computes SHA-512 over data that arrives in pieces of any size. Update completes a block left
 * over from earlier calls, compresses further whole blocks straight from the caller's memory and
 * keeps the rest in block_. Final pads what is left, writes the state as the digest and calls
 * Start, so the object can hash the next message at once. Both rely on length_ modulo 128 being
 * the number of bytes waiting in block_.
 */
#include "CommonCrypto/curves/Sha512.h"

#include <string.h>

#include <algorithm>
#include <bit>

namespace {

constexpr uint64_t kInitialState[8] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                       0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                       0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};

constexpr uint64_t kRoundConstants[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};

// The swap assumes a little-endian processor. memcpy lets the bytes lie at any alignment.
uint64_t LoadBigEndian(const uint8_t* bytes) {
  uint64_t value;
  memcpy(&value, bytes, sizeof value);
  return __builtin_bswap64(value);
}

void StoreBigEndian(uint8_t* bytes, uint64_t value) {
  value = __builtin_bswap64(value);
  memcpy(bytes, &value, sizeof value);
}

}  // namespace

Sha512::~Sha512() {
  explicit_bzero(this, sizeof *this);
}

void Sha512::Start() {
  std::copy_n(kInitialState, 8, state_);
  length_ = 0;
}

void Sha512::Update(const void* data, size_t size) {
  // Returning here keeps a null pointer with size 0 away from memcpy.
  if (size == 0) return;
  const auto* bytes = static_cast<const uint8_t*>(data);
  const size_t held = length_ % kBlockSize;
  length_ += size;
  if (held != 0) {
    // With 100 bytes held and 200 coming, 28 complete the block; of the other 172, one block of
    // 128 is compressed directly and 44 are kept.
    const size_t taken = std::min(size, kBlockSize - held);
    memcpy(block_ + held, bytes, taken);
    // The block is still not full, and the bytes are already stored, so the code below must not
    // run: it would copy them again to the start of block_.
    if (held + taken < kBlockSize) return;
    Compress(block_, 1);
    bytes += taken;
    size -= taken;
  }
  Compress(bytes, size / kBlockSize);
  memcpy(block_, bytes + size / kBlockSize * kBlockSize, size % kBlockSize);
}

void Sha512::Final(uint8_t out[64]) {
  // The padding is a single bit, zeros, and the length in bits as the last 16 bytes.
  size_t held = length_ % kBlockSize;
  // There is always room for this byte, because Update never leaves a full block behind.
  block_[held++] = 0x80;
  // The length needs the last 16 bytes. A message of 111 bytes still fits, as `held` is then 112;
  // with 112 bytes it is 113, and the length goes into a block of its own.
  if (held > kBlockSize - 16) {
    memset(block_ + held, 0, kBlockSize - held);
    Compress(block_, 1);
    held = 0;
  }
  memset(block_ + held, 0, kBlockSize - 16 - held);
  // The length in bits is length_ * 8 as a 128-bit number: the three bits that the shift below
  // pushes out are the upper half.
  StoreBigEndian(block_ + kBlockSize - 16, length_ >> 61);
  StoreBigEndian(block_ + kBlockSize - 8, length_ << 3);
  Compress(block_, 1);
  for (int i = 0; i < 8; ++i) StoreBigEndian(out + 8 * i, state_[i]);
  Start();
}

void Sha512::Compress(const uint8_t* blocks, size_t count) {
  uint64_t w[16];  // the last 16 words of the message schedule
  // This copies the state. The lambda's parameters deliberately hide these names, since every call
  // passes them in a different order.
  auto [a, b, c, d, e, f, g, h] = state_;
  const auto round = [&w](uint64_t a, uint64_t b, uint64_t c, uint64_t& d, uint64_t e, uint64_t f,
                          uint64_t g, uint64_t& h, int i) {
    // `g ^ (e & (f ^ g))` takes the bits of f where e has ones and those of g elsewhere.
    h += (std::rotr(e, 14) ^ std::rotr(e, 18) ^ std::rotr(e, 41)) + (g ^ (e & (f ^ g))) +
         kRoundConstants[i] + w[i % 16];
    d += h;
    h += (std::rotr(a, 28) ^ std::rotr(a, 34) ^ std::rotr(a, 39)) + ((a & b) | (c & (a | b)));
  };
  for (; count > 0; --count, blocks += kBlockSize) {
    for (int i = 0; i < 16; ++i) w[i] = LoadBigEndian(blocks + 8 * i);
    for (int i = 0; i < 80; i += 8) {
      // From round 16 on, the next eight words are made just before their rounds. w[j % 16] still
      // holds word j - 16, and the indices j + 14, j + 9 and j + 1 reach words j - 2, j - 7 and j
      // - 15. The order matters, as later words use earlier new ones.
      for (int j = i; i >= 16 && j < i + 8; ++j) {
        const uint64_t near = w[(j + 14) % 16], far = w[(j + 1) % 16];
        w[j % 16] += (std::rotr(near, 19) ^ std::rotr(near, 61) ^ (near >> 6)) + w[(j + 9) % 16] +
                     (std::rotr(far, 1) ^ std::rotr(far, 8) ^ (far >> 7));
      }
      // Each round moves every variable one place on; passing them on in turn saves the moves.
      round(a, b, c, d, e, f, g, h, i);
      round(h, a, b, c, d, e, f, g, i + 1);
      round(g, h, a, b, c, d, e, f, i + 2);
      round(f, g, h, a, b, c, d, e, i + 3);
      round(e, f, g, h, a, b, c, d, i + 4);
      round(d, e, f, g, h, a, b, c, i + 5);
      round(c, d, e, f, g, h, a, b, i + 6);
      round(b, c, d, e, f, g, h, a, i + 7);
    }
    // Each sum goes both to the state and to the working variable, which is where the next block
    // starts.
    a = state_[0] += a, b = state_[1] += b, c = state_[2] += c, d = state_[3] += d;
    e = state_[4] += e, f = state_[5] += f, g = state_[6] += g, h = state_[7] += h;
  }
  explicit_bzero(w, sizeof w);
}

#include "CommonCrypto/primitives/Poly1305.h"

#include <string.h>

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Poly1305Kernels.h"

namespace {

using Wide = unsigned __int128;

Wide Join(uint64_t high, uint64_t low) {
  return Wide{high} << 64 | low;
}

// h = (h + block) * r modulo 2^130 - 5 for each block of 16 bytes. `highBit` is the 1 that follows
// a block; the padded last block carries its own. The words of h are (top, high, low) here, and top
// stays below 8, so that its products fit 64 bits: clamping keeps r below 2^124.
void AbsorbBlocks(Poly1305State& state, const uint8_t* data, size_t length, uint64_t highBit) {
  const uint64_t r0 = state.r[0], r1 = state.r[1];
  // What reaches 2^128 comes back times 5/4. That is exact, as the low two bits of r1 are clear.
  const uint64_t r1Folded = r1 + (r1 >> 2);
  Wide h = Join(state.h[1], state.h[0]);
  uint64_t top = state.h[2];

  for (; length >= 16; data += 16, length -= 16) {
    const Wide block = Join(LoadLittle<uint64_t>(data + 8), LoadLittle<uint64_t>(data));
    h += block;
    top += highBit + (h < block);

    const uint64_t low = static_cast<uint64_t>(h), high = static_cast<uint64_t>(h >> 64);
    const Wide product0 = Wide{low} * r0 + Wide{high} * r1Folded;
    const Wide product1 =
        Wide{low} * r1 + Wide{high} * r0 + top * r1Folded + static_cast<uint64_t>(product0 >> 64);
    const uint64_t product2 = top * r0 + static_cast<uint64_t>(product1 >> 64);

    // Bits from 2^130 on come back times 5: once as they stand, four times two places higher.
    const uint64_t excess = (product2 >> 2) + (product2 & ~uint64_t{3});
    h = product1 << 64 | static_cast<uint64_t>(product0);
    h += excess;
    top = (product2 & 3) + (h < excess);
  }
  state.h[0] = static_cast<uint64_t>(h);
  state.h[1] = static_cast<uint64_t>(h >> 64);
  state.h[2] = top;
}

}  // namespace

void Poly1305Init(Poly1305State& state, const uint8_t key[32]) {
  state = {};
  state.r[0] = LoadLittle<uint64_t>(key) & 0x0ffffffc0fffffff;
  state.r[1] = LoadLittle<uint64_t>(key + 8) & 0x0ffffffc0ffffffc;
  state.pad[0] = LoadLittle<uint64_t>(key + 16);
  state.pad[1] = LoadLittle<uint64_t>(key + 24);
}

void Poly1305Update(Poly1305State& state, const uint8_t* data, size_t length) {
  if (length == 0) return;
  if (state.leftover > 0) {
    const size_t count = std::min(length, sizeof state.buffer - state.leftover);
    memcpy(state.buffer + state.leftover, data, count);
    state.leftover += count, data += count, length -= count;
    if (state.leftover < sizeof state.buffer) return;
    AbsorbBlocks(state, state.buffer, sizeof state.buffer, 1);
  }
  // A kernel first computes powers of r, which doesn't pay for short texts.
  constexpr size_t kLeastForKernel = 512;
  if (length >= kLeastForKernel && !Poly1305Kernels().empty()) {
    const Poly1305Kernel& kernel = Poly1305Kernels().front();
    const size_t whole = length - length % kernel.batch;
    kernel.absorb(state, data, whole);
    data += whole, length -= whole;
  }
  AbsorbBlocks(state, data, length, 1);
  state.leftover = length % 16;
  memcpy(state.buffer, data + length - state.leftover, state.leftover);
}

void Poly1305Final(Poly1305State& state, uint8_t tag[16]) {
  if (state.leftover > 0) {
    state.buffer[state.leftover++] = 1;
    memset(state.buffer + state.leftover, 0, sizeof state.buffer - state.leftover);
    AbsorbBlocks(state, state.buffer, sizeof state.buffer, 0);
  }

  // h is at or above 2^130 - 5 exactly when h + 5 reaches 2^130; the difference is then h + 5
  // without that bit. Chosen by mask, as a branch would tell of h.
  const Wide h = Join(state.h[1], state.h[0]);
  const Wide reduced = h + 5;
  const uint64_t top = state.h[2] + (reduced < h);
  const Wide mask = -Wide{top >> 2 != 0};
  const Wide sum = ((reduced & mask) | (h & ~mask)) + Join(state.pad[1], state.pad[0]);
  StoreLittle(tag, static_cast<uint64_t>(sum));
  StoreLittle(tag + 8, static_cast<uint64_t>(sum >> 64));

  explicit_bzero(&state, sizeof state);
}

void Poly1305Auth(uint8_t tag[16], const uint8_t* data, size_t length, const uint8_t key[32]) {
  Poly1305State state;
  Poly1305Init(state, key);
  Poly1305Update(state, data, length);
  Poly1305Final(state, tag);
}

bool Poly1305Verify(const uint8_t a[16], const uint8_t b[16]) {
  unsigned difference = 0;
  for (int i = 0; i < 16; ++i) difference |= a[i] ^ b[i];
  return (difference - 1) >> 31;  // without a branch
}

/*
 * Absorbs long runs of 16-byte blocks into a Poly1305State, four or eight blocks side by side.
 * Absorb splits r and the accumulator into limbs, computes the powers of r, runs the lanes and
 * adds them up, and StoreAccumulator packs the sum into 64-bit words again. Limbs of 26 bits leave
 * room to add several products before Reduce has to carry. Without a suitable processor the list
 * of kernels is empty, and the caller does all blocks itself.
 */
#include "CommonCrypto/primitives/Poly1305Kernels.h"

#ifdef __x86_64__

#include <immintrin.h>
#include <string.h>

#include <utility>

namespace {

// Has the templates compiled for the instruction set of AbsorbAvx2 or AbsorbAvx512, into which
// they are inlined.
#define ALWAYS_INLINE [[gnu::always_inline]] inline

using Wide = unsigned __int128;
using Lanes4 = uint64_t __attribute__((vector_size(32)));
using Lanes8 = uint64_t __attribute__((vector_size(64)));

// A number modulo 2^130 - 5 in five limbs of about 26 bits, the lowest first. With vectors as
// limbs, each lane holds a number of its own.
constexpr int kLimbs = 5, kLimbBits = 26;
constexpr uint64_t kLimbMask = (1 << kLimbBits) - 1;
template <typename Limb>
using Number = Limb[kLimbs];

// The factors have 32 bits at most.
inline void AddProduct(uint64_t& sum, const uint64_t& a, const uint64_t& b) {
  sum += a * b;
}
[[gnu::target("avx2")]] inline void AddProduct(Lanes4& sum, const Lanes4& a, const Lanes4& b) {
  // Multiplies the low 32 bits of each lane into a full 64-bit product; higher bits of a factor
  // would be lost.
  sum += Lanes4(_mm256_mul_epu32(__m256i(a), __m256i(b)));
}
[[gnu::target("avx512f")]] inline void AddProduct(Lanes8& sum, const Lanes8& a, const Lanes8& b) {
  sum += Lanes8(_mm512_maskz_mul_epu32(0xFF, __m512i(a), __m512i(b)));
}

// Splits low + 2^64 high + 2^128 top at bits 26, 52, 78 and 104. The third limb takes 12 bits from
// `low` and 14 from `high`; `top` lands at 128 - 104 = 24. Nothing is carried, so limbs may pass
// 26 bits.
template <typename Limb>
ALWAYS_INLINE void Add(Number<Limb>& sum, const Limb& low, const Limb& high, uint64_t top) {
  sum[0] += low & kLimbMask;
  sum[1] += low >> 26 & kLimbMask;
  sum[2] += (low >> 52 | high << 12) & kLimbMask;
  sum[3] += high >> 14 & kLimbMask;
  sum[4] += high >> 40 | top << 24;
}

// What passes 2^130 comes back times 5.
template <int kFrom, typename Limb>
ALWAYS_INLINE void Carry(Number<Limb>& n) {
  const Limb carry = n[kFrom] >> kLimbBits;
  n[kFrom] &= kLimbMask;
  n[(kFrom + 1) % kLimbs] += kFrom + 1 < kLimbs ? carry : carry + (carry << 2);
}

// Two chains of carries, which the processor runs side by side.
template <typename Limb>
ALWAYS_INLINE void Reduce(Number<Limb>& n) {
  // The chains are 0, 1, 2, 3 and 3, 4, 0. The second visits to 0 and 3 pick up what 4 and 2
  // passed on, after which limbs 1 and 4 can still be slightly above 26 bits.
  Carry<0>(n), Carry<3>(n), Carry<1>(n), Carry<4>(n), Carry<2>(n), Carry<0>(n), Carry<3>(n);
}

template <typename Limb>
ALWAYS_INLINE void Multiply(Number<Limb>& h, const Number<Limb>& r) {
  Number<Limb> product = {};
#pragma GCC unroll 5
  for (int j = 0; j < kLimbs; ++j) {
    // For products beyond the top limb: i = 3 and j = 4 meet at 2^182, which is 2^130 times 2^52,
    // so they go to limb 2 times 5.
    const Limb folded = r[j] + (r[j] << 2);
#pragma GCC unroll 5
    for (int i = 0; i < kLimbs; ++i) {
      AddProduct(product[(i + j) % kLimbs], h[i], i + j < kLimbs ? r[j] : folded);
    }
  }
  Reduce(product);
#pragma GCC unroll 5
  for (int i = 0; i < kLimbs; ++i) h[i] = product[i];
}

// One block to each lane.
template <typename Lanes, size_t... kLane>
ALWAYS_INLINE void AddBlocks(Number<Lanes>& h, const uint8_t* data, std::index_sequence<kLane...>) {
  Lanes first, second;
  memcpy(&first, data, sizeof first);
  memcpy(&second, data + sizeof first, sizeof second);
  // Even words are the low halves of blocks, odd ones the high halves. Four lanes take words 0 2 4
  // 6 and 1 3 5 7, so block i lands in lane i.
  const Lanes low = __builtin_shufflevector(first, second, 2 * kLane...);
  const Lanes high = __builtin_shufflevector(first, second, (2 * kLane + 1)...);
  Add(h, low, high, 1);
}

void StoreAccumulator(Poly1305State& state, Number<uint64_t>& h) {
  // The sum over the lanes was never carried. The limbs are then added, not ORed, because some may
  // still overlap the next.
  Reduce(h);
  const Wide low = h[0] + (Wide{h[1]} << 26) + (Wide{h[2]} << 52) + (Wide{h[3]} << 78);
  const Wide high = (low >> 64) + (Wide{h[4]} << 40);
  state.h[0] = static_cast<uint64_t>(low);
  state.h[1] = static_cast<uint64_t>(high);
  state.h[2] = static_cast<uint64_t>(high >> 64);
}

// With n lanes, lane i takes every n-th block from the i-th on and multiplies by r^n. After its
// last block it multiplies by r^(n - i) instead, so that the sum of the lanes is the whole
// polynomial.
template <typename Lanes>
ALWAYS_INLINE void Absorb(Poly1305State& state, const uint8_t* data, size_t length) {
  constexpr size_t kLanes = sizeof(Lanes) / sizeof(uint64_t);
  struct {
    Number<uint64_t> r, power, sum;
    Number<Lanes> step, lastStep;
  } secret = {};
  auto& [r, power, sum, step, lastStep] = secret;
  Add(r, state.r[0], state.r[1], 0);
  power[0] = 1;
  // Counts down, so the last lane gets r and lane 0 gets r^n, which is also what `power` holds
  // afterwards for `step`. With four lanes: r^4, r^3, r^2, r.
  for (size_t lane = kLanes; lane-- > 0;) {
    Multiply(power, r);
    for (int i = 0; i < kLimbs; ++i) lastStep[i][lane] = power[i];
  }
  Add(sum, state.h[0], state.h[1], state.h[2]);
  Number<Lanes> h;
#pragma GCC unroll 5
  for (int i = 0; i < kLimbs; ++i) {
    step[i] += power[i];
    // The earlier accumulator belongs to the first block, hence to lane 0; the other lanes start
    // at 0. `sum` is cleared to collect the lanes later.
    h[i] = Lanes{std::exchange(sum[i], 0)};
  }

  for (;; data += 16 * kLanes) {
    AddBlocks(h, data, std::make_index_sequence<kLanes>());
    // Needs at least one full batch and no remainder. The last batch leaves before `step`: of
    // eight blocks on four lanes, block 0 gets r^4 twice, making r^8, and block 4 once.
    if ((length -= 16 * kLanes) == 0) break;
    Multiply(h, step);
  }
  Multiply(h, lastStep);

#pragma GCC unroll 5
  for (int i = 0; i < kLimbs; ++i) {
    const Lanes limb = h[i];
    for (size_t lane = 0; lane < kLanes; ++lane) sum[i] += limb[lane];
  }
  StoreAccumulator(state, sum);
  explicit_bzero(&secret, sizeof secret);
}

[[gnu::target("avx2"), gnu::flatten]] void AbsorbAvx2(Poly1305State& state, const uint8_t* data,
                                                      size_t length) {
  Absorb<Lanes4>(state, data, length);
}

[[gnu::target("avx512f"), gnu::flatten]] void AbsorbAvx512(Poly1305State& state,
                                                           const uint8_t* data, size_t length) {
  Absorb<Lanes8>(state, data, length);
}

}  // namespace

std::span<const Poly1305Kernel> Poly1305Kernels() {
  static constexpr Poly1305Kernel kKernels[] = {{128, AbsorbAvx512}, {64, AbsorbAvx2}};
  // Each missing feature drops one entry from the front, and with both missing the span is empty.
  return std::span(kKernels).subspan(!__builtin_cpu_supports("avx512f") +
                                     !__builtin_cpu_supports("avx2"));
}

#else

std::span<const Poly1305Kernel> Poly1305Kernels() {
  return {};
}

#endif

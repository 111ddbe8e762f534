/*
 * Makes ChaCha20 blocks and XORs them onto a text, in variants for several vector widths. Crypt
 * works on four vectors at once, each with one, two or four blocks, while CryptBlock makes one
 * block at a time from plain words; both build on QuarterRounds. They take the counter from the
 * input words and leave it advanced, so calls can follow one another. ChaCha20Kernels lists the
 * variants that fit the processor.
 */
#include "CommonCrypto/primitives/ChaCha20Kernels.h"

#include <cstring>
#include <utility>

#include "CommonCrypto/primitives/ByteOrder.h"

namespace {

// Inlining lets the templates be compiled for the instruction set of the function that calls them,
// such as CryptAvx2.
#define ALWAYS_INLINE [[gnu::always_inline]] inline

using Words4 = uint32_t __attribute__((vector_size(16)));
using Words8 = uint32_t __attribute__((vector_size(32)));
using Words16 = uint32_t __attribute__((vector_size(64)));

template <int kBits, typename Vector>
ALWAYS_INLINE void Rotate(Vector& v) {
  v = (v << kBits) | (v >> (32 - kBits));
}

// Within each row of four words, moves them `kPlaces` to the left.
template <size_t kPlaces, typename Vector, size_t... kIndex>
ALWAYS_INLINE void Turn(Vector& v, std::index_sequence<kIndex...>) {
  // The upper part of the index keeps a word in its own row, the lower two bits wrap: one place
  // gives 1 2 3 0, 5 6 7 4.
  v = __builtin_shufflevector(v, v, ((kIndex & ~3) | ((kIndex + kPlaces) & 3))...);
}
template <size_t kPlaces, typename Vector>
ALWAYS_INLINE void Turn(Vector& v) {
  Turn<kPlaces>(v, std::make_index_sequence<sizeof(Vector) / 4>());
}

// On vectors every lane is a column of its own, so one call does four quarter rounds for each
// block; on plain words it does one.
template <typename Vector>
ALWAYS_INLINE void QuarterRounds(Vector& a, Vector& b, Vector& c, Vector& d) {
  a += b, d ^= a, Rotate<16>(d);
  c += d, b ^= c, Rotate<12>(b);
  a += b, d ^= a, Rotate<8>(d);
  c += d, b ^= c, Rotate<7>(b);
}

// The state is a square of four rows. Row n of several blocks fills one vector, so that a column
// round is plain vector arithmetic, and a diagonal round the same once the rows are turned.
// `kVectors` independent vectors keep the processor busy while each waits for its own results.
template <typename Vector, size_t kVectors>
ALWAYS_INLINE void Crypt(uint32_t input[16], const uint8_t* in, uint8_t* out, size_t length) {
  constexpr size_t kBlocks = sizeof(Vector) / 16;

  Vector a0, b0, c0;
  for (size_t i = 0; i < 4 * kBlocks; ++i) {
    a0[i] = input[i % 4], b0[i] = input[4 + i % 4], c0[i] = input[8 + i % 4];
  }
  unsigned __int128 counter;
  // Takes in the nonce as well, so a carry out of the 64-bit counter runs on into it, as in
  // CryptBlock.
  std::memcpy(&counter, input + 12, sizeof counter);

  // `length` is unsigned and has to meet zero exactly, hence the need for whole batches.
  for (; length > 0; length -= 64 * kBlocks * kVectors) {
    Vector a[kVectors], b[kVectors], c[kVectors], d[kVectors], d0[kVectors];
    for (size_t v = 0; v < kVectors; ++v) {
      unsigned __int128 counters[kBlocks];
      // With two blocks to a vector, the first vector gets counters n and n + 1, the second n + 2
      // and n + 3.
      for (auto& each : counters) each = counter++;
      std::memcpy(&d0[v], counters, sizeof counters);
      a[v] = a0, b[v] = b0, c[v] = c0, d[v] = d0[v];
    }
    for (int round = 0; round < 20; round += 2) {
#pragma GCC unroll 4
      for (size_t v = 0; v < kVectors; ++v) {
        QuarterRounds(a[v], b[v], c[v], d[v]);
        // Brings a diagonal such as words 0, 5, 10 and 15 into one column. The turns after the
        // next quarter rounds complete each to four places, which restores the columns.
        Turn<1>(b[v]), Turn<2>(c[v]), Turn<3>(d[v]);
      }
#pragma GCC unroll 4
      for (size_t v = 0; v < kVectors; ++v) {
        QuarterRounds(a[v], b[v], c[v], d[v]);
        Turn<3>(b[v]), Turn<2>(c[v]), Turn<1>(d[v]);
      }
    }
    for (size_t v = 0; v < kVectors; ++v) {
      const Vector rows[4] = {a[v] + a0, b[v] + b0, c[v] + c0, d[v] + d0[v]};
      // A vector holds the same row of several blocks, but the stream wants block after block: 16
      // bytes from each of the four rows, then on to the next block.
      for (size_t block = 0; block < kBlocks; ++block) {
        for (const Vector& row : rows) {
          Words4 text, key;
          std::memcpy(&text, in, sizeof text);
          std::memcpy(&key, reinterpret_cast<const char*>(&row) + 16 * block, sizeof key);
          text ^= key;
          std::memcpy(out, &text, sizeof text);
          in += sizeof text, out += sizeof text;
        }
      }
    }
  }
  std::memcpy(input + 12, &counter, sizeof counter);
}

// A single block has no use for vectors: its four columns keep plain words busy, with less delay.
void CryptBlock(uint32_t input[16], const uint8_t* in, uint8_t* out, size_t length) {
  for (; length > 0; in += 64, out += 64, length -= 64) {
    uint32_t x[16];
    std::memcpy(x, input, sizeof x);
    for (int round = 0; round < 20; round += 2) {
      QuarterRounds(x[0], x[4], x[8], x[12]);
      QuarterRounds(x[1], x[5], x[9], x[13]);
      QuarterRounds(x[2], x[6], x[10], x[14]);
      QuarterRounds(x[3], x[7], x[11], x[15]);
      // The diagonals, reached by choice of index instead of turning rows.
      QuarterRounds(x[0], x[5], x[10], x[15]);
      QuarterRounds(x[1], x[6], x[11], x[12]);
      QuarterRounds(x[2], x[7], x[8], x[13]);
      QuarterRounds(x[3], x[4], x[9], x[14]);
    }
    for (size_t i = 0; i < 16; ++i) {
      StoreLittle(out + 4 * i, LoadLittle<uint32_t>(in + 4 * i) ^ (x[i] + input[i]));
    }
    // Goes on to the next word only when this one wrapped to 0: 0xffffffff in word 12 becomes 0
    // and adds 1 to word 13.
    for (size_t i = 12; i < 16 && ++input[i] == 0; ++i) {
    }
  }
}

void CryptPlain(uint32_t input[16], const uint8_t* in, uint8_t* out, size_t length) {
  Crypt<Words4, 4>(input, in, out, length);
}

#ifdef __x86_64__
// Two blocks to a vector and four vectors make 512 bytes, which has to agree with the batch in the
// table below.
[[gnu::target("avx2")]] void CryptAvx2(uint32_t input[16], const uint8_t* in, uint8_t* out,
                                       size_t length) {
  Crypt<Words8, 4>(input, in, out, length);
}

[[gnu::target("avx512f")]] void CryptAvx512(uint32_t input[16], const uint8_t* in, uint8_t* out,
                                            size_t length) {
  Crypt<Words16, 4>(input, in, out, length);
}
#endif

}  // namespace

std::span<const ChaCha20Kernel> ChaCha20Kernels() {
  static constexpr ChaCha20Kernel kKernels[] = {
#ifdef __x86_64__
      {1024, CryptAvx512},
      {512, CryptAvx2},
#endif
      {256, CryptPlain},
      {64, CryptBlock},
  };
  static const std::span<const ChaCha20Kernel> usable = [] {
    size_t skip = 0;
#ifdef __x86_64__
    // Each missing feature drops one entry from the front: with AVX2 alone the list starts at 512
    // bytes, with neither at 256.
    if (!__builtin_cpu_supports("avx512f")) ++skip;
    if (!__builtin_cpu_supports("avx2")) ++skip;
#endif
    return std::span(kKernels).subspan(skip);
  }();
  return usable;
}

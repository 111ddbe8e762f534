/*
 * Expands an AES key and encrypts single blocks, either with the processor's AES instructions or
 * with tables. The constructor picks the number of rounds from the key's length and fills
 * schedule_ with round keys as plain bytes in the cipher's order, so the same schedule serves both
 * engines. EncryptBlock then only chooses the engine. A key of another length leaves rounds_ at 0,
 * which is how the object reports failure.
 */
#include "CommonCrypto/primitives/Aes.h"

#include <string.h>
#ifdef __x86_64__
#include <wmmintrin.h>
#endif

#include "CommonCrypto/primitives/AesBox.h"
#include "CommonCrypto/primitives/ByteOrder.h"

using aes::Double;
using aes::kBox;

namespace {

// What a byte in the first row adds to its column: substituted, then mixed. The other rows add the
// same, turned.
constexpr auto kColumns = [] {
  std::array<uint32_t, 256> columns{};
  for (int i = 0; i < 256; ++i) {
    const uint32_t once = kBox[i], twice = Double(kBox[i]);
    // The bytes are 2, 1, 1 and 3 times the substituted byte, from the top. For i = 0 the box
    // gives 0x63, doubled 0xc6, and the entry is 0xc66363a5.
    columns[i] = twice << 24 | once << 16 | once << 8 | (once ^ twice);
  }
  return columns;
}();

// Taking each row's byte from a different column shifts the rows in the same step. This is the
// whole last round, which doesn't mix.
uint32_t SubstituteBytes(uint32_t w0, uint32_t w1, uint32_t w2, uint32_t w3) {
  return uint32_t{kBox[w0 >> 24]} << 24 | uint32_t{kBox[w1 >> 16 & 0xff]} << 16 |
         uint32_t{kBox[w2 >> 8 & 0xff]} << 8 | kBox[w3 & 0xff];
}

uint32_t MixColumn(uint32_t w0, uint32_t w1, uint32_t w2, uint32_t w3) {
  return kColumns[w0 >> 24] ^ std::rotr(kColumns[w1 >> 16 & 0xff], 8) ^
         std::rotr(kColumns[w2 >> 8 & 0xff], 16) ^ std::rotr(kColumns[w3 & 0xff], 24);
}

void EncryptByTables(const uint8_t (*keys)[16], int rounds, const uint8_t* in, uint8_t* out) {
  uint32_t a = LoadBig<uint32_t>(in), b = LoadBig<uint32_t>(in + 4);
  uint32_t c = LoadBig<uint32_t>(in + 8), d = LoadBig<uint32_t>(in + 12);
  const auto round = [&](auto column) {
    // Each new column needs bytes of all four old ones, so they are saved before the first is
    // overwritten.
    const uint32_t a0 = a, b0 = b, c0 = c, d0 = d;
    const uint8_t* key = *keys++;
    a = column(a0, b0, c0, d0) ^ LoadBig<uint32_t>(key);
    b = column(b0, c0, d0, a0) ^ LoadBig<uint32_t>(key + 4);
    c = column(c0, d0, a0, b0) ^ LoadBig<uint32_t>(key + 8);
    d = column(d0, a0, b0, c0) ^ LoadBig<uint32_t>(key + 12);
  };
  // Round key 0 is only added. The same lambda does it, so `keys` advances by one per call and
  // ends after rounds + 1 keys.
  round([](uint32_t unchanged, uint32_t, uint32_t, uint32_t) { return unchanged; });
  for (int i = 1; i < rounds; ++i) round(MixColumn);
  round(SubstituteBytes);
  StoreBig(out, a), StoreBig(out + 4, b), StoreBig(out + 8, c), StoreBig(out + 12, d);
}

#ifdef __x86_64__
// The attribute allows these instructions in a build that doesn't require them, so the processor
// must be known to have them before the call.
[[gnu::target("aes")]] void EncryptByInstructions(const uint8_t (*keys)[16], int rounds,
                                                  const uint8_t* in, uint8_t* out) {
  const auto load = [](const void* bytes) {
    return _mm_loadu_si128(static_cast<const __m128i*>(bytes));
  };
  __m128i block = load(in) ^ load(keys[0]);
  for (int i = 1; i < rounds; ++i) block = _mm_aesenc_si128(block, load(keys[i]));
  _mm_storeu_si128(reinterpret_cast<__m128i*>(out),
                   _mm_aesenclast_si128(block, load(keys[rounds])));
}

// With four equal columns, the last round's shift of the rows changes nothing.
[[gnu::target("aes")]] uint32_t SubstituteByInstructions(uint32_t word) {
  // The round key is zero, so only the substitution remains. It treats each byte alone, so the
  // byte order of `word` doesn't matter.
  return _mm_cvtsi128_si32(_mm_aesenclast_si128(_mm_set1_epi32(word), _mm_setzero_si128()));
}
#endif

uint32_t SubstituteWord([[maybe_unused]] Aes::Engine engine, uint32_t word) {
#ifdef __x86_64__
  if (engine == Aes::Engine::Instructions) return SubstituteByInstructions(word);
#endif
  return SubstituteBytes(word, word, word, word);
}

}  // namespace

Aes::Engine Aes::GetBestEngine() {
#ifdef __x86_64__
  if (__builtin_cpu_supports("aes")) return Engine::Instructions;
#endif
  return Engine::Tables;
}

Aes::Aes(std::span<const uint8_t> key, Engine engine) : engine_(engine) {
  if (key.size() != 16 && key.size() != 24 && key.size() != 32) return;
  const int keyWords = static_cast<int>(key.size() / 4);
  // 16, 24 and 32 bytes give 10, 12 and 14 rounds.
  rounds_ = keyWords + 6;
  memcpy(schedule_, key.data(), key.size());

  // Word i is column i % 4 of round key i / 4: word 6 starts at byte 8 of key 1.
  const auto wordAt = [this](int i) { return &schedule_[i / 4][i % 4 * 4]; };
  uint8_t constant = 1;
  for (int i = keyWords; i < 4 * (rounds_ + 1); ++i) {
    uint32_t word = LoadBig<uint32_t>(wordAt(i - 1));
    if (i % keyWords == 0) {
      word = SubstituteWord(engine, std::rotl(word, 8)) ^ static_cast<uint32_t>(constant) << 24;
      constant = Double(constant);
    } else if (keyWords == 8 && i % keyWords == 4) {
      word = SubstituteWord(engine, word);
    }
    StoreBig(wordAt(i), LoadBig<uint32_t>(wordAt(i - keyWords)) ^ word);
  }
}

Aes::~Aes() {
  explicit_bzero(schedule_, sizeof schedule_);
}

void Aes::EncryptBlock(const uint8_t in[16], uint8_t out[16]) const {
#ifdef __x86_64__
  if (engine_ == Engine::Instructions) return EncryptByInstructions(schedule_, rounds_, in, out);
#endif
  EncryptByTables(schedule_, rounds_, in, out);
}

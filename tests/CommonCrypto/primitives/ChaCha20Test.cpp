/*
 * Compares ChaCha20 with Crypto++ for random lengths, alignments and divisions of the text, then
 * runs each kernel directly. The first test goes through the state: key, nonce, counter, then text
 * in pieces that must continue one stream. The second hands raw 16-word inputs to the kernels and
 * also checks the counter they leave behind.
 */
#include "CommonCrypto/primitives/ChaCha20.h"

#include <cryptopp/chacha.h>
#include <gtest/gtest.h>

#include "CommonCrypto/primitives/ChaCha20Kernels.h"
#include "tests/CommonCrypto/Bytes.h"

TEST(ChaCha20, AgreesWithAnotherImplementationHoweverTheTextIsDivided) {
  RandomInput random;
  for (int run = 0; run < 3000; ++run) {
    // The shift moves the start of the text by 0 to 15 bytes, so that unaligned addresses occur.
    const size_t length = 1 + random.Number(3000), shift = random.Number(16);
    const Bytes key = random.Bytes(run % 8 == 0 ? 16 : 32), nonce = random.Bytes(8);
    const Bytes text = random.Bytes(length + shift);

    Bytes expected(length);
    CryptoPP::ChaCha::Encryption other;
    other.SetKeyWithIV(key.data(), key.size(), nonce.data());
    // Byte 320 begins block 5, the block that the counter is set to below.
    other.Seek(5 * 64);
    other.ProcessData(expected.data(), text.data() + shift, length);

    ChaCha20State state;
    ChaCha20KeySetup(state, key.data(), key.size());
    ChaCha20SetNonce(state, nonce.data());
    Bytes result = text;
    // A shift of 3 uses 3 bytes of a 64-byte block and leaves 61. Setting the counter must discard
    // them, or the text would begin with the wrong stream.
    ChaCha20Crypt(state, result.data(), result.data(), shift);  // leaves key stream to be dropped
    ChaCha20SetCounter(state, 5);
    // Odd runs read from a separate buffer, even runs work in place. Past the shift, result still
    // holds the plain text, so both read the same bytes.
    const uint8_t* in = run % 2 ? text.data() : result.data();
    random.Divide(length, [&](size_t offset, size_t piece) {
      ChaCha20Crypt(state, in + shift + offset, result.data() + shift + offset, piece);
    });
    ASSERT_EQ(Bytes(result.begin() + shift, result.end()), expected) << length << " bytes";
  }
}

// The tests would otherwise try only the widest registers that this processor has.
TEST(ChaCha20, EveryKernelMakesTheSameStreamAcrossCounterCarries) {
  const auto kernels = ChaCha20Kernels();
  const Bytes text = RandomInput().Bytes(4096);
  // The second start carries into word 13 after three blocks. The third, 2^64 - 3, then carries
  // through word 14, which is full, and turns word 15 from 7 into 8.
  for (const uint64_t counter : {uint64_t{0}, uint64_t{0xfffffffd}, ~uint64_t{2}}) {
    uint32_t start[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 0, 0, 0xffffffff, 7};
    start[12] = static_cast<uint32_t>(counter);
    start[13] = static_cast<uint32_t>(counter >> 32);

    Bytes expected = text;
    // Words 12 to 15 as one 128-bit number, lowest word first, so that the carries here come from
    // plain integer arithmetic.
    unsigned __int128 number;
    memcpy(&number, start + 12, sizeof number);
    for (size_t at = 0; at < text.size(); at += 64, ++number) {
      uint32_t input[16];
      memcpy(input, start, sizeof input);
      memcpy(input + 12, &number, sizeof number);
      // One block per call with a freshly built input, so the expected stream does not rest on a
      // kernel's own counting.
      kernels.back().crypt(input, &expected[at], &expected[at], 64);
    }
    for (const ChaCha20Kernel& kernel : kernels) {
      uint32_t input[16];
      memcpy(input, start, sizeof input);
      Bytes result(text.size());
      kernel.crypt(input, text.data(), result.data(), text.size());
      EXPECT_EQ(result, expected) << kernel.batch << " from " << counter;
      // After 64 blocks the kernel must have stored the advanced counter, which number holds since
      // the loop above.
      EXPECT_EQ(memcmp(input + 12, &number, sizeof number), 0) << kernel.batch;
    }
  }
}

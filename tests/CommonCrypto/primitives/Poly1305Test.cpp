/*
 * Checks Poly1305 with published edge cases, with Crypto++ on random texts, and kernel by kernel.
 * The usual path is init, updates, final; the kernel test puts a direct call to absorb between
 * update and final, so that each kernel is tried whatever the normal choice would be. The last
 * test covers the comparison of tags.
 */
#include "CommonCrypto/primitives/Poly1305.h"

#include <cryptopp/poly1305.h>
#include <gtest/gtest.h>

#include "CommonCrypto/primitives/Poly1305Kernels.h"
#include "tests/CommonCrypto/Bytes.h"

namespace {

// A count of 0 gives an empty string. It counts in hex text, so "00" fifteen times is 15 bytes.
std::string Repeat(const char* hex, int count) {
  std::string text;
  while (count-- > 0) text += hex;
  return text;
}

}  // namespace

// RFC 8439, appendix A.3: sums around the prime and carries that random data never meets.
TEST(Poly1305, PublishedEdgeCases) {
  // Fifteen zero bytes fill up a number whose lowest byte comes first: "02" + zeros is a 16-byte
  // 2.
  const std::string zeros = Repeat("00", 15), ones = Repeat("ff", 16);
  const std::string carries =
      "e33594d7505e43b900000000000000003394d7505e4379cd0100000000000000" + Repeat("00", 16);
  // In the first case r is 2 and the block is 16 bytes of 0xff, which with its added top bit is
  // 2^129 - 1. Doubled, that is 2^130 - 2, and modulo 2^130 - 5 the rest is 3, the tag expected.
  const struct {
    std::string r, s, text, tag;
  } cases[] = {
      {"02" + zeros, "00" + zeros, ones, "03" + zeros},
      {"02" + zeros, ones, "02" + zeros, "03" + zeros},
      {"01" + zeros, "00" + zeros, ones + "f0" + Repeat("ff", 15) + "11" + zeros, "05" + zeros},
      {"01" + zeros, "00" + zeros, ones + "fb" + Repeat("fe", 15) + Repeat("01", 16), "00" + zeros},
      {"02" + zeros, "00" + zeros, "fd" + Repeat("ff", 15), "fa" + Repeat("ff", 15)},
      {"01000000000000000400000000000000", "00" + zeros, carries + "01" + zeros,
       "14000000000000005500000000000000"},
      {"01000000000000000400000000000000", "00" + zeros, carries, "13" + zeros},
  };
  for (const auto& each : cases) {
    // The 32-byte key is the multiplier r followed by s, which is added at the end.
    const Bytes key = FromHex(each.r + each.s), text = FromHex(each.text);
    Bytes tag(16);
    Poly1305Auth(tag.data(), text.data(), text.size(), key.data());
    EXPECT_EQ(tag, FromHex(each.tag)) << each.text;
  }
}

TEST(Poly1305, AgreesWithAnotherImplementationHoweverTheTextIsDivided) {
  RandomInput random;
  for (int run = 0; run < 5000; ++run) {
    // Odd runs stay below 100 bytes, where partial blocks weigh most; even runs reach 1999. Length
    // 0 can occur in both.
    const size_t length = random.Number(run % 2 ? 100 : 2000), shift = random.Number(16);
    const Bytes key = random.Bytes(32), text = random.Bytes(length + shift);
    Bytes expected(16), tag(16);
    CryptoPP::Poly1305TLS other(key.data(), key.size());
    other.CalculateDigest(expected.data(), text.data() + shift, length);

    Poly1305State state;
    Poly1305Init(state, key.data());
    // A piece can be empty, so an update of 0 bytes must change nothing.
    random.Divide(length, [&](size_t offset, size_t piece) {
      Poly1305Update(state, text.data() + shift + offset, piece);
    });
    Poly1305Final(state, tag.data());
    ASSERT_EQ(tag, expected) << length << " bytes";
  }
}

TEST(Poly1305, EveryKernelAgreesWithAnotherImplementation) {
  RandomInput random;
  for (const Poly1305Kernel& kernel : Poly1305Kernels()) {
    for (int run = 0; run < 500; ++run) {
      // The 0, 16 or 32 bytes before let the kernel start from an empty or a running sum. Being
      // whole blocks, they leave no partial block that absorb would pass over. The length is 1 to
      // 20 full batches.
      const size_t before = 16 * random.Number(3), length = kernel.batch * (1 + random.Number(20));
      // Bytes of 0xff give the largest limbs.
      const Bytes key = run % 3 ? random.Bytes(32) : Bytes(32, 0xff);
      // Key and text are both 0xff in every sixth run, starting with run 0.
      const Bytes text = run % 2 ? random.Bytes(before + length) : Bytes(before + length, 0xff);
      Bytes expected(16), tag(16);
      CryptoPP::Poly1305TLS(key.data(), key.size())
          .CalculateDigest(expected.data(), text.data(), text.size());

      Poly1305State state;
      Poly1305Init(state, key.data());
      Poly1305Update(state, text.data(), before);
      kernel.absorb(state, text.data() + before, length);
      Poly1305Final(state, tag.data());
      ASSERT_EQ(tag, expected) << kernel.batch << ": " << length << " bytes";
    }
  }
}

TEST(Poly1305, VerifyNoticesAnySingleBit) {
  const Bytes tag = RandomInput().Bytes(16);
  // The copy has another address, so the contents must be compared.
  EXPECT_TRUE(Poly1305Verify(tag.data(), Bytes(tag).data()));
  for (int bit = 0; bit < 128; ++bit) {
    Bytes other = tag;
    // The remainder is taken before the shift: bit 10 changes byte 1 with the mask 4.
    other[bit / 8] ^= 1 << bit % 8;
    EXPECT_FALSE(Poly1305Verify(tag.data(), other.data())) << bit;
  }
}

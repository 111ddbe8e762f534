/*
 * Checks digests, an HMAC and the hash of wide text against known values. Hasher takes a message
 * in parts, while the functions do the work in one call. Both refuse to write a digest into too
 * little room, and an algorithm's name has to match exactly.
 */
#include "CommonCrypto/Hasher.h"

#include <gtest/gtest.h>

#include <string_view>

#include "CommonCrypto/WideTextHash.h"
#include "Library/VUtils/text/Hex.h"

static VUnicodeString ToHex(const uint8_t* bytes, size_t length) {
  return VBytesToHex(bytes, length, hex_flags::kNoColons);
}

TEST(Hasher, MakesEachHashByItsExactName) {
  static constexpr struct {
    const char* name;
    const wchar_t* digestOfAbc;  // where it starts
    size_t size;
  } kCases[] = {
      {"md5", L"900150983cd24fb0", 16},    {"sha1", L"a9993e364706816a", 20},
      {"sha224", L"23097d223405d822", 28}, {"sha256", L"ba7816bf8f01cfea", 32},
      {"sha384", L"cb00753f45a35e8b", 48}, {"sha512", L"ddaf35a193617aba", 64},
  };
  for (const auto& test : kCases) {
    uint8_t digest[64];
    size_t length = sizeof digest;
    ASSERT_TRUE(ComputeDigest("abc", 3, test.name, digest, &length)) << test.name;
    EXPECT_EQ(length, test.size) << test.name;
    // Only the first 8 bytes are compared; the size is checked apart.
    EXPECT_EQ(ToHex(digest, 8), test.digestOfAbc);
  }
  for (const char* name : {"SHA256", "sha-256", "crc32", ""}) {
    size_t length = 64;
    // A name that isn't known sets the length to 0, and nothing is written to the null digest.
    EXPECT_FALSE(ComputeDigest("abc", 3, name, nullptr, &length)) << name;
    EXPECT_EQ(length, 0u);
  }
}

TEST(Hasher, KeepsTheMessageWhenTheRoomIsTooSmall) {
  CryptUtils::Hasher hasher("sha1");
  uint8_t digest[20];
  for (int message = 0; message < 2; ++message) {
    hasher.Update("a", 1);
    // A failed Final leaves the message open, so "a" and "bc" still make "abc". The second round
    // shows that a successful one starts a new message.
    EXPECT_FALSE(hasher.Final(digest, 19));
    hasher.Update("bc", 2);
    ASSERT_TRUE(hasher.Final(digest, 20));
    EXPECT_EQ(ToHex(digest, 20), L"a9993e364706816aba3e25717850c26c9cd0d89d");
  }

  size_t length = 19;
  EXPECT_FALSE(ComputeDigest("abc", 3, "sha1", digest, &length));
  // The failed call reports the room it needs.
  EXPECT_EQ(length, 20u);
}

TEST(Hasher, ComputesThePublishedHmac) {  // RFC 4231, test case 2
  const std::string_view key = "Jefe", data = "what do ya want for nothing?";
  const auto bytes = [](std::string_view text) {
    return std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size());
  };
  EXPECT_EQ(ToHex(ComputeHmac(bytes(data), bytes(key)).data(), 32),
            L"5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(Hasher, WideTextIsHashedAsUtf32) {
  // Three characters make 12 bytes, since U+1F511 too is a single unit of 4.
  EXPECT_EQ(HashWideTextSha1(L"a\u00e9\U0001F511"), L"53ad3be6a155e5c9a0fc94c734efa6084cd52925");
}

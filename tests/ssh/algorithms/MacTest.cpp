#include <gtest/gtest.h>

#include <numeric>

#include "Library/VUtils/text/Hex.h"
#include "ssh/algorithms/AlgorithmRegistries.h"

using namespace SSH2;

// The codes are those of Python's hmac, and of UMAC written after its RFC.
TEST(Macs, AuthenticateAsOthersDo) {
  constexpr uint32_t kSequence = 0x01020304;
  uint8_t key[64], data[96];
  std::iota(std::begin(key), std::end(key), 1);
  for (size_t i = 0; i < sizeof data; ++i) data[i] = static_cast<uint8_t>(7 * i + 3);

  static constexpr wchar_t kSha1[] = L"4871776ccd54a8e1140c997410c6b57b3cf18a27";
  static constexpr wchar_t kSha256[] =
      L"77440c9222b39a858d87fd7688183cdceaff462165fb753e9ef7bf89817656cc";
  static constexpr wchar_t kSha384[] =
      L"1fdef793b023811e8c026d0ed7403e1a8c0e4e270e7566e3"
      L"cb3cbb466c58cde84b02dbf22d8d80e47cd03d7d62b1fd04";
  static constexpr wchar_t kSha512[] =
      L"c7bcc4a10a70bdcd34ead6b822613adbca7e53f4fbbd1b7a684a2948e50c1db2"
      L"58526c594d06c1a2590e9153bdfe54ef0d4f53af5bd0401a9d2065cc85b6b3c4";
  static constexpr wchar_t kMD5[] = L"df767ef64cba1509d634dcee8c269101";
  static constexpr wchar_t kUmac64[] = L"4db6e21f6decd058";
  static constexpr wchar_t kUmac128[] = L"4db6e21f6decd058b15161e7a5d3ee81";
  const struct {
    const char* name;
    size_t keyLength;
    const wchar_t* tag;
    size_t tagLength;
    bool encryptThenMac = false;
    bool shortSha1Key = false;
  } cases[] = {
      {"umac-128-etm@openssh.com", 16, kUmac128, 16, true},
      {"umac-64-etm@openssh.com", 16, kUmac64, 8, true},
      {"hmac-sha2-512-etm@openssh.com", 64, kSha512, 64, true},
      {"hmac-sha2-256-etm@openssh.com", 32, kSha256, 32, true},
      {"hmac-sha1-etm@openssh.com", 20, kSha1, 20, true},
      {"umac-128@openssh.com", 16, kUmac128, 16},
      {"umac-64@openssh.com", 16, kUmac64, 8},
      {"hmac-sha2-512", 64, kSha512, 64},
      {"hmac-sha2-384", 48, kSha384, 48},
      {"hmac-sha2-256", 32, kSha256, 32},
      {"hmac-sha1", 20, kSha1, 20},
      {"hmac-sha1", 16, L"ee5cba8ca45a93f881a348d523434c8e03553c36", 20, false, true},
      {"hmac-md5", 16, kMD5, 16, false, true},
      {"hmac-sha1-96", 20, kSha1, 12},
      {"hmac-md5-96", 16, kMD5, 12},
      {"none", 0, L"", 0},
  };
  for (const auto& expected : cases) {
    const auto mac = CreateMac(expected.name, expected.shortSha1Key);
    ASSERT_TRUE(mac) << expected.name;
    ASSERT_EQ(mac->GetKeyLength(), expected.keyLength) << expected.name;
    ASSERT_EQ(mac->GetTagLength(), expected.tagLength) << expected.name;
    EXPECT_EQ(mac->IsEncryptThenMac(), expected.encryptThenMac) << expected.name;

    mac->SetKey(key, expected.keyLength);
    uint8_t tag[Mac::kLongestTag];
    mac->Compute(kSequence - 1, data, 5, tag);  // leaves nothing behind
    mac->Compute(kSequence, data, sizeof data, tag);
    EXPECT_EQ(VBytesToHex(tag, expected.tagLength, hex_flags::kNoColons),
              VUnicodeString(expected.tag).Left(2 * expected.tagLength))
        << expected.name;

    EXPECT_TRUE(mac->Verify(kSequence, data, sizeof data, tag));
    if (expected.tagLength == 0) continue;
    EXPECT_FALSE(mac->Verify(kSequence + 1, data, sizeof data, tag)) << expected.name;
    tag[expected.tagLength - 1] ^= 1;
    EXPECT_FALSE(mac->Verify(kSequence, data, sizeof data, tag)) << expected.name;
  }
  EXPECT_FALSE(CreateMac("hmac-sha2-1024"));
}

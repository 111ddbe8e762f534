/*
 * Checks that configuration strings come back unchanged, that a key file of the wrong size is
 * refused, and how stored and damaged texts are read. Keys once set hold for the later calls,
 * which name none, so the order within the second test matters.
 */
#include "CommonCrypto/ConfigString.h"

#include <gtest/gtest.h>

#include <numeric>

#include "tests/support/TemporaryFolder.h"

TEST(ConfigString, RoundTripsInEveryMode) {
  static constexpr struct {
    const wchar_t* plain;
    // One prefix letter and the hex digits of whole 8-byte blocks: 49 is 1 + 48, or three blocks.
    size_t length;
  } kCases[] = {{L"", 33}, {L"a", 49}, {L"\U0001F511é", 49}, {L"abc", 65}, {L"abcd", 65}};
  for (const int mode : {0, 1, 2}) {
    for (const auto& test : kCases) {
      VUnicodeString first, second;
      ASSERT_TRUE(EncipherConfigString(first, test.plain, nullptr, ConfigStringMode(mode)));
      ASSERT_TRUE(EncipherConfigString(second, test.plain, nullptr, ConfigStringMode(mode)));
      EXPECT_EQ(first.length(), test.length);
      // Enciphering the same text twice has to give two different results.
      EXPECT_NE(first, second);
      EXPECT_EQ(DecipherConfigString(first, ConfigStringMode(mode)), test.plain);
    }
  }
}

TEST(ConfigString, ReadsTheInstallationsTexts) {
  const TemporaryFolder folder;
  std::string keys(64, '\0');
  std::iota(keys.begin(), keys.end(), '\0');
  // 63 bytes, one too few.
  WriteTestFile(folder / "short", keys.substr(1));
  WriteTestFile(folder / "keys", keys);
  EXPECT_FALSE(SetConfigStringKeys(VUnicodeString((folder / "short").c_str()).c_str()));
  EXPECT_FALSE(SetConfigStringKeys(VUnicodeString((folder / "missing").c_str()).c_str()));
  ASSERT_TRUE(SetConfigStringKeys(VUnicodeString((folder / "keys").c_str()).c_str()));

  // Made with another implementation of Blowfish.
  const VUnicodeString text =
      L"laea1164d2c181ba81b5dd9ddbccf048e30d2b21ec1bb407b301db303b591d2933a50de101dc447af";
  EXPECT_EQ(DecipherConfigString(text), L"pin€\U0001F600");
  EXPECT_EQ(DecipherConfigString(L"ua090b4308ede5bdd84c70a43eb0b755285a6cee048ce2c14"),
            L"pin€\xD83D\xDE00");  // surrogates stay apart
  EXPECT_EQ(DecipherConfigString(L"edd1681daddaabdd3a9d094ba6d58bc6"), L"pin€");

  VUnicodeString upper = text.Mid(1);
  upper.MakeUpper();
  // Upper-case digits are read too, and the odd digit at the end is ignored; the prefix letter
  // stays small.
  EXPECT_EQ(DecipherConfigString(VUnicodeString(L"l") + upper + L"7"), L"pin€\U0001F600");

  // Damage gives an empty text. Of these, 17 characters hold a single block, 25 end in the middle
  // of one, and 80 lack the last digit.
  for (const VUnicodeString& malformed :
       {VUnicodeString(), VUnicodeString(L"l"), text.Left(15), text.Left(17), text.Left(25),
        text.Left(80), VUnicodeString(L"lg") + text.Mid(2)}) {
    EXPECT_EQ(DecipherConfigString(malformed), L"") << malformed;
  }
}

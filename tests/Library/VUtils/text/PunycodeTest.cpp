/*
 * Converts wide text to Punycode and back, running each sample in both directions, and then tries
 * input that must be refused. A refusal clears the output instead of leaving its old content.
 */
#include "Library/VUtils/text/Punycode.h"

#include <gtest/gtest.h>

TEST(Punycode, ConvertsTheSamplesOfItsStandard) {
  // The ASCII characters come first, then a hyphen, then the digits for the rest. Pure ASCII text
  // gets the hyphen too, which is why the last sample ends in two.
  const struct {
    const wchar_t* text;
    const char* encoded;
  } cases[] = {
      {L"", ""},
      {L"b\u00FCcher", "bcher-kva"},
      {L"\u4ED6\u4EEC\u4E3A\u4EC0\u4E48\u4E0D\u8BF4\u4E2D\u6587", "ihqwcrb4cv8a8dqg056pqjye"},
      {L"Pro\u010Dprost\u011Bnemluv\u00ED\u010Desky", "Proprostnemluvesky-uyb24dma41a"},
      {L"\u5B89\u5BA4\u5948\u7F8E\u6075-with-SUPER-MONKEYS",
       "-with-SUPER-MONKEYS-pc58ag80a8qai00g7n9n"},
      {L"-> $1.00 <-", "-> $1.00 <--"},
  };
  for (const auto& c : cases) {
    std::string encoded = "old";
    EXPECT_TRUE(VPunycodeEncode(c.text, encoded));
    EXPECT_EQ(encoded, c.encoded);
    std::wstring decoded = L"old";
    EXPECT_TRUE(VPunycodeDecode(c.encoded, decoded));
    EXPECT_EQ(decoded, c.text);
  }
}

TEST(Punycode, RefusesWhatHasNoOtherForm) {
  std::string encoded;
  // With the closing hyphen, 2047 letters make 2048 characters; one letter more is refused.
  EXPECT_TRUE(VPunycodeEncode(std::wstring(2047, L'a'), encoded));
  EXPECT_FALSE(VPunycodeEncode(std::wstring(2048, L'a'), encoded));
  EXPECT_FALSE(VPunycodeEncode(std::wstring(2040, L'a') + L"\u00FC\u4E2D\u8BF4", encoded));
  EXPECT_EQ(encoded, "");

  for (const char* text :
       {"bcher-kv", "bcher-k!a", "b\xFC-kva", "99999999", "a-99999999999999999"}) {
    std::wstring decoded = L"old";
    EXPECT_FALSE(VPunycodeDecode(text, decoded)) << text;
    EXPECT_EQ(decoded, L"");
  }
}

/*
 * Parses text into integers of several widths and prints numbers back as text. Full parsers refuse
 * trailing characters and values out of range, while prefix parsers stop at the first character
 * that does not belong. The helper below also checks that a refused text leaves the caller's
 * variable alone.
 */
#include "Library/VUtils/text/NumberText.h"

#include <gtest/gtest.h>

#include <climits>
#include <optional>

// What a parser makes of a text, if anything.
template <class Integer, class Parser, class... More>
static std::optional<Integer> Parse(Parser parser, const char* text, More... more) {
  // A marker that a refusing parser must leave in place.
  Integer value = 77;
  if (parser(text, &value, more...)) return value;
  EXPECT_EQ(value, Integer{77}) << "changed by the refused text " << text;
  return std::nullopt;
}

TEST(NumberText, ParsesWholeTexts) {
  // An empty optional means refused. The rows step over the limit of each width, as 65535 fits 16
  // bits and 65536 does not.
  const struct {
    const char* text;
    std::optional<uint64_t> as16, as32, as64;
  } cases[] = {
      {" 65535 ", 65535, 65535, 65535},
      {"+5", 5, 5, 5},
      {"65536", {}, 65536, 65536},
      {"4294967296", {}, {}, 4294967296},
      {"18446744073709551615", {}, {}, UINT64_MAX},
      {"18446744073709551616", {}, {}, {}},
      {"-18446744073709551615", {}, {}, {}},  // strtoull makes it 1
      {"-1", {}, {}, {}},
      {"+", {}, {}, {}},
      {"", {}, {}, {}},
      {"12a", {}, {}, {}},
  };
  for (const auto& [text, as16, as32, as64] : cases) {
    EXPECT_EQ(Parse<uint16_t>(VParseUInt16<char>, text), as16) << text;
    EXPECT_EQ(Parse<uint32_t>(VParseUInt32<char>, text, 10), as32) << text;
    EXPECT_EQ(Parse<uint64_t>(VParseUInt64<char>, text, 10), as64) << text;
  }
  // Base 0 takes the base from the prefix: 0x1F is 16 + 15 = 31, and 017 is 8 + 7 = 15.
  EXPECT_EQ(Parse<uint64_t>(VParseUInt64<char>, "0x1F", 0), 31u);
  EXPECT_EQ(Parse<uint64_t>(VParseUInt64<char>, "017", 0), 15u);
  EXPECT_EQ(Parse<uint64_t>(VParseUInt64<char>, "ff", 16), 255u);
  EXPECT_EQ(Parse<int64_t>(VParseInt64<char>, "-9223372036854775808"), INT64_MIN);
  EXPECT_EQ(Parse<int64_t>(VParseInt64<char>, "9223372036854775808"), std::nullopt);
  // VToInt64 takes the leading number and ignores the rest, where the parsers in the table refuse
  // 12a.
  EXPECT_EQ(Parse<int64_t>(VToInt64<char>, "12abc"), 12);
  EXPECT_EQ(Parse<int64_t>(VToInt64<char>, nullptr), std::nullopt);
}

TEST(NumberText, ParsesPrefixes) {
  uint32_t value = 0;
  size_t consumed = 0;
  EXPECT_TRUE(VParseUInt32Prefix(L" 42abc", &value, &consumed));
  EXPECT_EQ(value, 42u);
  // The skipped blank counts too: one blank and two digits.
  EXPECT_EQ(consumed, 3u);
  EXPECT_TRUE(VParseUInt32Prefix(L"7-", &value, &consumed));
  EXPECT_EQ(consumed, 1u);
  EXPECT_FALSE(VParseUInt32Prefix(L" -3", &value, &consumed));
}

TEST(NumberText, RecognisesPlainNumbers) {
  for (const char* text : {"  123  ", "   "}) EXPECT_TRUE(VIsNumber(text)) << text;
  for (const char* text : {"", "12 3", "+1", "1.5"}) EXPECT_FALSE(VIsNumber(text)) << text;
}

TEST(NumberText, Prints) {
  EXPECT_EQ(VIntToString(255, 16), "FF");
  EXPECT_EQ(VIntToString<wchar_t>(-7), L"-7");
  EXPECT_EQ(VIntToString(255, 8), "377");
  // Base 2 falls back to decimal.
  EXPECT_EQ(VIntToString(255, 2), "255");
  // In base 16 a negative value shows the bits of its own type, so a 16-bit -1 gives four digits.
  EXPECT_EQ(VIntToString(short{-1}, 16), "FFFF");
  EXPECT_EQ(VIntToString(LLONG_MIN), "-9223372036854775808");
  EXPECT_EQ(VFormatDouble(L"%.2f MB", 1.5), L"1.50 MB");
}

/*
 * Fills message templates whose inserts name an argument by number and may carry a printf-like
 * format between exclamation marks. One table goes through the narrow and the wide formatter,
 * which must agree; the other tests mix widths and let a string take part in its own formatting.
 */
#include "Library/VUtils/text/FormatText.h"

#include <gtest/gtest.h>

#include <vector>

#include "Library/VUtils/text/VBasicString.h"

using namespace format_flags;

TEST(FormatText, FillsTemplatesOfBothWidths) {
  const uint64_t kMost = UINT64_MAX;
  // %12 means argument twelve, not argument one followed by a 2, and a missing argument prints
  // nothing. The h prefix keeps the low 16 bits: 0x1FFFE becomes 0xFFFE, which is 65534 unsigned
  // and -2 signed.
  const struct {
    const char* text;
    std::vector<FormatArgument> arguments;
    const char* expected;
    uint32_t flags = 0;
  } cases[] = {
      {"Disk %1 is full%0, and more", {"C"}, "Disk C is full"},
      {"%2 %1 %2", {"a", L"b"}, "b a b"},
      {"%1%n%t%%%.%!% |%", {"a"}, "a\n\t%.! |"},
      {"%12 %3", {"a"}, " "},
      {"%-2%+0|", {"a"}, "|"},
      {"%1%2!s!%3!d!|", {5, 5, "a"}, "|"},
      {"%1%2!5s!|", {static_cast<const char*>(nullptr), static_cast<const wchar_t*>(nullptr)}, "|"},

      {"%1!.3s!|%1!8s!|%1!-8s!|%1!08.2s!|", {"abcdef"}, "abc|  abcdef|abcdef  |000000ab|"},
      {"%1!c!%2!c!", {'a', L'b'}, "ab"},

      {"%1!d! %1!5d! %1!05d! %1!-5d!|", {-42}, "-42   -42 -0042 -42  |"},
      {"%1!+d! %1! d! %1!#x! %1!i!", {5}, "+5 5 5 5"},
      {"%1!08x! %1!X! %1!o! %1!p!", {31}, "0000001f 1F 37 1f"},
      {"%1!d! %1!u! %1!I64u! %1!ld!", {0xFFFFFFFFu}, "-1 4294967295 4294967295 4294967295"},
      {"%1!hu! %1!hd!", {0x1FFFE}, "65534 -2"},
      {"%1!ld! %1!lo!", {INT64_MIN}, "-9223372036854775808 1000000000000000000000"},
      {"%1!lu! %1!p!", {kMost}, "18446744073709551615 ffffffffffffffff"},

      {"%1!5.2f! %1!I32d! %1!d", {5}, "1!5.2f! 1!I32d! 1!d"},
      {"%x%1!!", {5}, "x1!!"},

      {"one\ntwo\r\nthree\n%1%n", {"a\nb"}, "one two three a\nb\n", kSingleLine},
      {"one\r\n", {}, "one\r\n"},
      {"%%x %1 %1!f! %s%n", {5}, "%%x %1 %1!f! %s\n", kIgnoreInserts},
      {"%%", {}, "%", kIgnoreInserts},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(VFormatTextArgs(c.flags, c.text, c.arguments), c.expected);
    EXPECT_EQ(VFormatTextArgs(c.flags, VUnicodeString(c.text).c_str(), c.arguments),
              VUnicodeString(c.expected).c_str());
  }
}

TEST(FormatText, ConvertsInsertsOfTheOtherWidth) {
  EXPECT_EQ(VFormatText(0, "%1 %2!lc!", L"\u20AC", L'\u00E9'), "\xE2\x82\xAC \xC3\xA9");
  // The width counts characters, not bytes: the euro sign is one, so two blanks are added.
  EXPECT_EQ(VFormatText(0, L"%1!3s!", "\u20AC"), L"  \u20AC");
  EXPECT_EQ(VFormatText(0, L"%1 is gone", "caf\xE9"), L"caf\xDCE9 is gone");
}

TEST(FormatText, FormatsIntoAString) {
  VUnicodeString text(L"7");
  // The string is both target and argument, so its old text must be read before the result
  // replaces it.
  text.FormatMessage(L"%1!02d!:%2", 5, text);
  EXPECT_EQ(text, L"05:7");
}

/*
 * Converts between bytes and wide text and pins down what happens to input that does not fit. File
 * names must survive the trip through wide text unchanged or be refused, while the locale and
 * UTF-8 functions each have their own way to stop, throw, drop or keep bad input. Tables run the
 * same input through several functions so that their differences stand side by side. The locale
 * belongs to the whole process, so the test that changes it sets a UTF-8 one again at its end.
 */
#include "Library/VUtils/text/Encoding.h"

#include <gtest/gtest.h>
#include <langinfo.h>

#include <clocale>
#include <cstdlib>
#include <optional>
#include <vector>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"

TEST(FileNames, EveryByteSequenceSurvives) {
  // Covers each pair of nonzero bytes, so ASCII, valid two-byte characters and broken sequences
  // all occur. Zero is left out because it would end the name.
  for (int first = 1; first < 256; ++first) {
    for (int second = 1; second < 256; ++second) {
      const char bytes[] = {'n', static_cast<char>(first), static_cast<char>(second), 0};
      std::string back;
      ASSERT_TRUE(VFileNameToNative(VFileNameFromNative(bytes), back)) << first << " " << second;
      ASSERT_EQ(back, bytes);
    }
  }
  // A byte outside valid UTF-8 becomes 0xDC00 plus its value, so 0xE9 turns into 0xDCE9. A broken
  // sequence is kept byte by byte, which is what makes the way back exact.
  const struct {
    const char* native;
    const wchar_t* name;
  } cases[] = {
      {"", L""},
      {"caf\xC3\xA9", L"caf\u00E9"},
      {"caf\xE9.txt", L"caf\xDCE9.txt"},
      {"\xF0\x9F\x98\x80", L"\U0001F600"},
      {"\xE2\x82", L"\xDCE2\xDC82"},
      {"\xED\xB3\xA9", L"\xDCED\xDCB3\xDCA9"},            // an encoded surrogate
      {"\xF5\x90\x80\x80", L"\xDCF5\xDC90\xDC80\xDC80"},  // above the last code point
      {"\xC0\xAF", L"\xDCC0\xDCAF"},                      // an overlong slash
  };
  for (const auto& c : cases) {
    EXPECT_EQ(VFileNameFromNative(c.native), c.name);
    std::string back;
    EXPECT_TRUE(VFileNameToNative(c.name, back));
    EXPECT_EQ(back, c.native);
  }
}

TEST(FileNames, WhatWouldNameAnotherFileIsRefused) {
  // Escapes stand for the bytes 0x80 to 0xFF, so 0xDC7F and 0xDD00 lie just outside on either
  // side. The pair 0xDCC3 0xDCA9 would give the bytes of a plain U+00E9, and two different names
  // would then mean one file.
  const std::wstring names[] = {
      L"..\xDC2F..",    // would become a slash
      L"\xDCC3\xDCA9",  // would become one character
      L"a\xD800",      L"a\xDC7F",
      L"a\xDD00",      std::wstring(L"a\0b", 3),  // the system would see "a"
  };
  for (const std::wstring& name : names) {
    std::string native = "untouched";
    // Cleared so that the code left by the previous name cannot satisfy the check below.
    VSetLastError(0);
    EXPECT_FALSE(VFileNameToNative(name, native));
    EXPECT_EQ(VGetLastError(), static_cast<int>(msg::NoUnicodeMapping));
    EXPECT_EQ(native, "untouched");
  }
}

TEST(Locale, ProgramsUseUTF8WhenTheEnvironmentNamesNone) {
  const char* const variables[] = {"LC_ALL", "LC_CTYPE", "LANG"};
  // An unset variable is remembered as nullopt, apart from one set to an empty text, so that each
  // can be put back as it was.
  std::vector<std::optional<std::string>> saved;
  for (const char* name : variables) {
    const char* value = getenv(name);
    saved.push_back(value ? std::optional<std::string>(value) : std::nullopt);
    unsetenv(name);
  }
  // Starting from C shows that the UTF-8 codeset checked below comes from the call and not from an
  // earlier locale.
  setlocale(LC_ALL, "C");
  EXPECT_TRUE(UseProgramLocale());
  EXPECT_STREQ(nl_langinfo(CODESET), "UTF-8");

  setlocale(LC_ALL, "C");
  EXPECT_EQ(VWideToLocale(L"a\u4E2Dz"), "a?z");
  std::string bytes;
  // Peer names are read as UTF-8 even now that the locale is C, and a stray byte is escaped as in
  // file names.
  EXPECT_EQ(VFileNameFromPeer("caf\xC3\xA9\xE9"), L"caf\u00E9\xDCE9");
  EXPECT_TRUE(VFileNameToPeer(L"caf\u00E9\xDCE9", bytes));
  EXPECT_EQ(bytes, "caf\xC3\xA9\xE9");
  // The flag is the expected result: a locale that cannot be set gives false, yet the program
  // still ends up with UTF-8.
  const std::pair<const char*, bool> unsuited[] = {
      {"C", true}, {"POSIX", true}, {"xx_XX.none", false}};
  for (const auto& [locale, isInstalled] : unsuited) {
    setlocale(LC_ALL, "C");
    setenv("LANG", locale, 1);
    EXPECT_EQ(UseProgramLocale(), isInstalled) << locale;
    EXPECT_STREQ(nl_langinfo(CODESET), "UTF-8") << locale;
  }

  for (size_t i = 0; i < saved.size(); ++i) {
    if (saved[i]) {
      setenv(variables[i], saved[i]->c_str(), 1);
    } else {
      unsetenv(variables[i]);
    }
  }
  setlocale(LC_ALL, "C.UTF-8");
}

TEST(Locale, ReportsWhatDoesNotFit) {
  // Returns the message of the overflow_error a call throws, or an empty text if it throws
  // nothing. Any other exception passes through and fails the test.
  const auto what = [](auto call) -> std::string {
    try {
      call();
    } catch (const std::overflow_error& error) {
      return error.what();
    }
    return "";
  };
  wchar_t wide[4];
  char narrow[4];
  EXPECT_EQ(what([&] { VConvertFromLocale(wide, 1, "ab", 2); }), "VConvertFromLocale");
  EXPECT_EQ(what([&] { VConvertFromLocale(wide, 4, "a\xC3", 2); }), "VConvertFromLocale");
  EXPECT_EQ(what([&] { VLocaleToUnicode("a\xFF"); }), "VConvertFromLocale");
  EXPECT_EQ(what([&] { VConvertToLocale(narrow, 2, L"\u20AC", 1); }), "VConvertToLocale");
  // The euro sign takes three bytes in UTF-8, so three are just enough where two made the call
  // throw.
  EXPECT_EQ(VConvertToLocale(narrow, 3, L"\u20AC", 1), 3u);
  EXPECT_EQ(VLocaleToWString("a\xFF"), L"");
  EXPECT_EQ(VUnicodeToLocale(L"a\0b", 3), "a");
}

// One table for what each decoder makes of the same bytes.
TEST(UTF8, DecodersTreatBadBytes) {
  // The code is 0 when nothing stops the decoder or when the text starts with a sequence that is
  // merely cut short. It is NoUnicodeMapping when the text starts with a bad sequence, and
  // DataAreaTooSmall when some text was decoded before the stop, as with the A in A C3 41.
  const struct {
    std::string bytes;
    const wchar_t* prefix;  // of VUTF8ToUnicode and DecodeUtf8Text
    size_t consumed;
    uint32_t code;
    std::optional<std::wstring> refusing;  // nothing: false
    const wchar_t* keeping;
  } cases[] = {
      {"", L"", 0, 0, L"", L""},
      {"\xC3\xA9", L"\u00E9", 2, 0, L"\u00E9", L"\u00E9"},
      {"\xF0\x9F\x98\x80", L"\U0001F600", 4, 0, L"\U0001F600", L"\U0001F600"},
      {"A\xC3", L"A", 1, msg::DataAreaTooSmall, L"A", L"A\xC3"},
      {"\xC3", L"", 0, 0, L"", L"\xC3"},
      {"\xC3\x41", L"", 0, msg::NoUnicodeMapping, {}, L"\xC3\x41"},
      {"A\xC3\x41", L"A", 1, msg::DataAreaTooSmall, {}, L"A\xC3\x41"},
      {"\xFF\x41", L"", 0, 0, L"", L"\xFF\x41"},  // announces four bytes
      {"\xFF\x41\x41\x41", L"", 0, msg::NoUnicodeMapping, {}, L"\xFF\x41\x41\x41"},
      {"\xF4\x90\x80\x80", L"", 0, msg::NoUnicodeMapping, {}, L"\xF4\x90\x80\x80"},
      {"\x80z", L"\x80z", 2, 0, L"\x80z", L"\x80z"},
      {"A\xE2\x82", L"A", 1, msg::DataAreaTooSmall, L"A", L"A\xE2\x82"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.bytes));
    const char* data = c.bytes.data();
    const size_t size = c.bytes.size();
    VUnicodeString text(L"old");
    size_t consumed = 99;
    VUTF8ToUnicode(text, data, size, &consumed);
    EXPECT_EQ(text, c.prefix);
    EXPECT_EQ(consumed, c.consumed);

    text = L"old";
    EXPECT_EQ(DecodeUtf8Text(text, reinterpret_cast<const unsigned char*>(data), size, &consumed),
              c.code);
    EXPECT_EQ(text, c.prefix);
    EXPECT_EQ(consumed, c.consumed);

    text = L"old";
    // The strict decoder succeeds only if the whole input is consumed and otherwise leaves the old
    // text alone. VUTF8ToWString differs on both points: it drops a sequence cut off at the end
    // and still succeeds, and it clears its output when it refuses.
    const bool whole = c.consumed == size;
    EXPECT_EQ(VUTF8ToUnicodeStrict(data, size, text), whole);
    EXPECT_EQ(text, whole ? c.prefix : L"old");

    std::wstring out = L"old";
    EXPECT_EQ(VUTF8ToWString(data, size, out), c.refusing.has_value());
    EXPECT_EQ(out, c.refusing.value_or(L""));
    EXPECT_TRUE(VUTF8ToWString(data, size, out, BadUTF8::KeepAsCharacters));
    EXPECT_EQ(out, c.keeping);
  }
}

TEST(UTF8, DecodesIntoABoundedBuffer) {
  wchar_t out[2];
  size_t count, consumed;
  // Without a buffer the call only counts the characters: three bytes make two.
  VDecodeUTF8(nullptr, 0, &count, "a\xC3\xA9", 3, &consumed);
  EXPECT_EQ(count, 2u);
  // Both counters are set before the exception leaves, so the caller knows what was stored and
  // where to go on.
  EXPECT_THROW(VDecodeUTF8(out, 1, &count, "a\xC3\xA9", 3, &consumed), std::overflow_error);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(consumed, 1u);
  EXPECT_THROW(VDecodeUTF8(out, 2, &count, "a\xC3-", 3, &consumed), IllegalSequence);
  EXPECT_EQ(consumed, 1u);
}

TEST(UTF8, Encodes) {
  // The rows sit on both sides of each change in length: U+007F and U+0080, U+07FF and U+0800,
  // U+FFFF and U+10000. A low surrogate alone is encoded in three bytes, but a high one without
  // its partner is refused.
  const struct {
    const wchar_t* text;
    const char* utf8;  // null: refused
  } cases[] = {
      {L"a\u007F\u0080\u07FF", "a\x7F\xC2\x80\xDF\xBF"},
      {L"\u0800\u20AC\uFFFF", "\xE0\xA0\x80\xE2\x82\xAC\xEF\xBF\xBF"},
      {L"\U00010000\U0010FFFF", "\xF0\x90\x80\x80\xF4\x8F\xBF\xBF"},
      {L"\xD83D\xDE00", "\xF0\x9F\x98\x80"},  // a surrogate pair
      {L"\xDCE9", "\xED\xB3\xA9"},            // a byte of a file name
      {L"\xD83D", nullptr},
      {L"\xD83Dz", nullptr},
  };
  for (const auto& c : cases) {
    std::string text = "old";
    EXPECT_EQ(VTryUnicodeToUTF8(c.text, text), c.utf8 != nullptr);
    EXPECT_EQ(text, c.utf8 ? c.utf8 : "old");
    EXPECT_EQ(VUnicodeToUTF8(c.text), c.utf8 ? c.utf8 : "");
  }
  char out[2];
  size_t consumed;
  EXPECT_EQ(VEncodeUTF8String(out, 2, L"a\u00E9", &consumed), 1u) << "only whole characters";
  EXPECT_EQ(consumed, 1u);
  EXPECT_EQ(VEncodeUTF8String(out, 2, L"\xD83D", &consumed), 0u);
}

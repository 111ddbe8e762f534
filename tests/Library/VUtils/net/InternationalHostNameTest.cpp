/*
 * Converts host names between Unicode and their ASCII "xn--" form and checks both directions
 * against the same pairs. The HostNameToAscii function hands back unsuitable text unchanged along
 * with false, while the encoder beneath it leaves its output alone on failure.
 */
#include "Library/VUtils/net/InternationalHostName.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(InternationalHostName, ConvertsBothWays) {
  const struct {
    const wchar_t* name;
    const char* ascii;
  } kCases[] = {
      {L"www.Example-1.com", "www.Example-1.com"},
      {L"b\u00FCcher.example", "xn--bcher-kva.example"},
      {L"\u4ED6\u4EEC\u4E3A\u4EC0\u4E48\u4E0D\u8BF4\u4E2D\u6587", "xn--ihqwcrb4cv8a8dqg056pqjye"},
      {L"3\u5E74B\u7D44\u91D1\u516B\u5148\u751F", "xn--3B-ww4c5e180e575a65lsy2b"},
      {L"Hello-Another-Way-\u305D\u308C\u305E\u308C\u306E\u5834\u6240",
       "xn--Hello-Another-Way--fc4qua05auwb3674vfr0b"},
      {L"\U0001F600.example", "xn--e28h.example"},
  };
  for (const auto& test : kCases) {
    VString ascii;
    EXPECT_TRUE(HostNameToAscii(test.name, ascii)) << test.ascii;
    EXPECT_EQ(ascii, test.ascii);
    VUnicodeString name;
    EXPECT_TRUE(HostNameFromAscii(test.ascii, name)) << test.ascii;
    EXPECT_EQ(name, test.name) << test.ascii;
  }
  VString ascii;
  // The dot that ends a fully qualified name is dropped.
  EXPECT_TRUE(HostNameToAscii(L"host.example.", ascii));
  EXPECT_EQ(ascii, "host.example");
  VUnicodeString name;
  // The prefix is recognised in either case, and the plain letters keep theirs; the decoded letter
  // comes out small.
  EXPECT_TRUE(HostNameFromAscii("XN--BCHER-KVA", name));
  EXPECT_EQ(name, L"B\u00FCCHER");
}

TEST(InternationalHostName, TextThatIsNoHostNameStaysAsItIs) {
  for (const wchar_t* name : {L"", L".", L"a..b", L".a", L"-a", L"a-", L"a_b", L"::1", L"a b"}) {
    VString ascii;
    EXPECT_FALSE(HostNameToAscii(name, ascii)) << VString(name);
    EXPECT_EQ(VUnicodeString(ascii), name);
  }
  VString out = "kept";
  EXPECT_FALSE(EncodeIdnHostName(std::wstring_view(L"a\0b", 3), out));
  // Far beyond the length of a host name, so it has to be refused without the work growing out of
  // hand.
  EXPECT_FALSE(EncodeIdnHostName(std::wstring(100000, L'\u00FC'), out));
  EXPECT_EQ(out, "kept");
}

TEST(InternationalHostName, RefusesWhatDecodesToNoName) {
  // One literal is split after \xFC because a hex escape takes in all hex digits that follow, and
  // the "c" of "cher" is one.
  const std::string kCases[] = {
      "xn--",
      "xn--zz",                        // a number without its end
      "xn--99999999999999999999999a",  // beyond any code point
      "xn--a_b-kva",
      "xn--b\xFCher-kva",
      "b\xFC"
      "cher",
      "xn--" + std::string(100000, 'a'),
  };
  for (const std::string& test : kCases) {
    VUnicodeString name;
    EXPECT_FALSE(DecodeIdnHostName(test, name)) << test.substr(0, 40);
  }
}

}  // namespace

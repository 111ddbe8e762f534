// Bytes as text: hexadecimal, object identifiers, Base64; and the string hash.

#include <gtest/gtest.h>

#include <string>

#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/Hex.h"
#include "Library/VUtils/text/ObjectIdentifier.h"
#include "Library/VUtils/text/StringHash.h"

using namespace std::string_literals;

// Points into the string's own storage, so the result is good only while the string lives and
// stays unchanged.
static const uint8_t* Bytes(const std::string& bytes) {
  return reinterpret_cast<const uint8_t*>(bytes.data());
}

TEST(Codecs, Hex) {
  const uint8_t bytes[] = {0x0A, 0xFF};
  EXPECT_EQ(VBytesToHex(bytes, 2), L"0a:ff");
  // Reversing swaps whole bytes, not digits: 0a:ff becomes FF:0A.
  EXPECT_EQ(VBytesToHex(bytes, 2, hex_flags::kReverse | hex_flags::kUpperCase), L"FF:0A");
  const VUnicodeString secret = VBytesToHex(bytes, 2, hex_flags::kNoColons | hex_flags::kSecure);
  EXPECT_EQ(secret, L"0aff");
  EXPECT_TRUE(secret.IsSecure());
}

TEST(Codecs, ObjectIdentifiers) {
  // Forces the long form of the length. The first two components share one number, 2 * 40 + 999 =
  // 1079, in two bytes; each 4294967295 takes five. That makes 2 + 50 * 5 = 252 content bytes,
  // written as 0x81 0xFC.
  const std::string longText = "2.999" + [] {
    std::string components;
    for (int i = 0; i < 50; ++i) components += ".4294967295";
    return components;
  }();
  const struct {
    std::string text;
    std::string start;  // of the bytes
  } cases[] = {
      {"1.2.840.113554.1.2.2", "\x06\x09\x2A\x86\x48\x86\xF7\x12\x01\x02\x02"},
      {"0.39.0", "\x06\x02\x27\0"s},
      {longText, "\x06\x81\xFC\x88\x37"},
  };
  for (const auto& [text, start] : cases) {
    const VString der = VOidFromText(text.c_str(), true);
    const std::string bytes(der.c_str(), der.length());
    EXPECT_TRUE(bytes.starts_with(start)) << text;
    EXPECT_EQ(VOidToText(Bytes(bytes), bytes.size(), true), text.c_str());
  }
  // Because the first two components are packed as 40 * first + second, 1.40 would give 80, the
  // same number as 2.0, so it has to be refused.
  for (const char* text : {"", "1", "1..2", ".1.2", "1.2.", "1.2.x", "1.40", "3.1"}) {
    EXPECT_TRUE(VOidFromText(text, true).IsEmpty()) << text;
  }
  // No tag, no length, content or length bytes past the end, no end of the number.
  for (const std::string& bytes :
       {""s, "\x05\x01\x2A"s, "\x06"s, "\x06\x02\x2A"s, "\x06\x82\x01"s,
        "\x06\x88\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x2A"s, "\x06\x01\x86"s}) {
    EXPECT_TRUE(VOidToText(Bytes(bytes), bytes.size(), true).IsEmpty());
  }
}

TEST(Codecs, Base64) {
  const struct {
    const char* plain;
    const char* encoded;
  } cases[] = {{"", ""},
               {"abc", "YWJj"},
               {"abcd", "YWJjZA=="},
               {"abcde", "YWJjZGU="},
               {"\xFB\xEF\xFF", "++//"}};
  for (const auto& [plain, encoded] : cases) {
    EXPECT_EQ(Base64Codec::EncodeToString(plain, strlen(plain)), encoded);
  }
  // Four bytes encode to eight characters, one more than fits, and the failed call must report
  // nothing written.
  char text[7];
  size_t written = sizeof text;
  EXPECT_FALSE(Base64Codec::Encode("abcd", 4, text, &written));
  EXPECT_EQ(written, 0u);

  // The length goes in as the room and comes back as the bytes written, also on failure. With room
  // for 5, the second group of YWJjZGVm does not fit whole, so only the 3 bytes of the first
  // remain.
  const struct {
    const char* encoded;
    const char* plain;
    bool whole;
    size_t room = 16;
  } decoded[] = {
      {"YWJjZA==", "abcd", true}, {"YWJj Z\nA==", "abcd", true}, {"YWJjZA==\n", "abcd", false},
      {"YWJjZA", "abc", false},   {"YWJjZGVm", "abc", false, 5},  // no part of a group
  };
  for (const auto& [encoded, plain, whole, room] : decoded) {
    uint8_t bytes[16];
    size_t length = room;
    EXPECT_EQ(Base64Codec::Decode(encoded, bytes, &length), whole) << encoded;
    EXPECT_EQ(std::string(bytes, bytes + length), plain);
  }
}

TEST(Codecs, StringHash) {
  // The character codes are added: 97 + 98 = 195.
  EXPECT_EQ(VHashString(VUnicodeString(L"ab")), 195);
  // The byte counts as a signed value, -1 rather than 255.
  EXPECT_EQ(VHashString(VString("\xFF")), -1);
}

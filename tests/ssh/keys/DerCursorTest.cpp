#include "ssh/keys/DerCursor.h"

#include <gtest/gtest.h>

#include "ssh/keys/KeyBytes.h"

using namespace SSH2;
using namespace std::string_view_literals;

TEST(DerCursor, ReadsElementsInTurn) {
  // A SEQUENCE of an INTEGER, an OBJECT IDENTIFIER, four strings and two times.
  DerCursor cursor(
      AsBytes("\x30\x3d"
              "\x02\x03\x00\x81\xff"
              "\x06\x03\x55\x04\x03"
              "\x0c\x02\xc3\xa9"
              "\x13\x01"
              "A"
              "\x1c\x04\x00\x00\x20\xac"
              "\x04\x02\x01\x02"
              "\x17\x0d"
              "500101000000Z"
              "\x18\x0f"
              "20491231235959Z"
              "\x30\x00"
              "rest"sv));
  DerCursor inside;
  DerCursor::Bytes bytes;
  VString oid;
  VUnicodeString text;
  int64_t time;
  ASSERT_TRUE(cursor.Enter(DerCursor::kSequence, inside));
  EXPECT_EQ(cursor.Remaining(), 4u);
  EXPECT_FALSE(inside.ReadOctetString(bytes));
  ASSERT_TRUE(inside.ReadUnsignedIntegerBytes(bytes));
  EXPECT_EQ(AsText(bytes), "\x81\xff");
  ASSERT_TRUE(inside.ReadObjectIdentifier(oid));
  EXPECT_EQ(oid, "2.5.4.3");
  for (const wchar_t* expected : {L"\u00e9", L"A", L"\u20ac"}) {
    ASSERT_TRUE(inside.ReadString(text));
    EXPECT_EQ(text, expected);
  }
  EXPECT_FALSE(inside.ReadString(text));
  ASSERT_TRUE(inside.ReadOctetString(bytes));
  ASSERT_TRUE(inside.ReadTime(time));
  EXPECT_EQ(time, -631152000);
  ASSERT_TRUE(inside.ReadTime(time));
  EXPECT_EQ(time, 2524607999);
  EXPECT_FALSE(inside.ReadTime(time));
  EXPECT_EQ(inside.Remaining(), 2u);
}

TEST(DerCursor, RefusesLengthsThatAreNotThere) {
  for (const std::string_view der :
       {""sv, "\x02"sv, "\x02\x01"sv, "\x02\x80"sv, "\x02\x81"sv, "\x02\x82\x01"sv,
        "\x02\x84\xff\xff\xff\xff\x01"sv, "\x02\x85\x00\x00\x00\x00\x01\x01"sv}) {
    DerCursor cursor(AsBytes(der));
    DerCursor::Element element;
    EXPECT_FALSE(cursor.ReadElement(element));
    EXPECT_EQ(cursor.Remaining(), der.size());
  }
}

/*
 * Splits text into fields and joins fields into text, with quoting and escaping. The split
 * functions differ in whether delimiters inside quotes count and whether the quotes stay in the
 * field; an unclosed quote is reported through the result, but the fields are still delivered.
 * Most checks go through std::string lists, which the two helpers convert to and from the
 * library's arrays.
 */
#include "Library/VUtils/text/Tokenize.h"

#include <gtest/gtest.h>

using Fields = std::vector<std::string>;

static Fields ToFields(const VArray<VString>& items) {
  Fields fields;
  for (const VString& item : items) fields.emplace_back(item.c_str(), item.length());
  return fields;
}

static VArray<VString> ToArray(const Fields& fields) {
  VArray<VString> items;
  for (const std::string& field : fields) items.Add(VString(field));
  return items;
}

enum { kKeepAll = 0, kSkipEmpty = 1, kStripQuotes = 2 };

TEST(Tokenize, Fields) {
  // Skipping empty fields drops only those without quotes: [] survives as an empty field even when
  // its brackets are stripped. A delimiter may have several characters, so in the third splitting
  // of a, b,c the blank goes with its comma.
  const struct {
    const char* text;
    Fields delimiters;
    int options;
    Fields fields;
    bool closed = true;
  } cases[] = {
      {"", {","}, kKeepAll, {}},
      {"a,,b,", {","}, kKeepAll, {"a", "", "b", ""}},
      {"a,,b,", {","}, kSkipEmpty, {"a", "b"}},
      {"a, b,c", {", ", ","}, kKeepAll, {"a", "b", "c"}},
      {"x=[a,b],y", {","}, kKeepAll, {"x=[a,b]", "y"}},
      {"x=[a,b],y", {","}, kStripQuotes, {"x=a,b", "y"}},
      {"[],b,", {","}, kSkipEmpty | kStripQuotes, {"", "b"}},
      {"a,[b,c", {","}, kKeepAll, {"a", "[b,c"}, false},
      {"a,[b,c", {","}, kStripQuotes, {"a", "b,c"}, false},
  };
  for (const auto& [text, delimiters, options, expected, closed] : cases) {
    // Starts with an old item to show that the result replaces the array rather than adding to it.
    VArray<VString> items = ToArray({"old"});
    EXPECT_EQ(VString(text).Tokenize(items, ToArray(delimiters), ToArray({"[]"}),
                                     options & kSkipEmpty, options & kStripQuotes),
              closed);
    EXPECT_EQ(ToFields(items), expected) << text;
  }
}

TEST(Tokenize, SplitsAtOneCharacter) {
  VArray<VString> items;
  // The plain split pays no heed to quotes and cuts inside them; the quoted one keeps the comma
  // and the quotes in the field.
  VSplitString("\"a,b\",", items, ',');
  EXPECT_EQ(ToFields(items), (Fields{"\"a", "b\"", ""}));
  EXPECT_TRUE(VSplitStringQuoted("\"a,b\",", items, ','));
  EXPECT_EQ(ToFields(items), (Fields{"\"a,b\"", ""}));
  EXPECT_FALSE(VSplitStringQuoted("\"a,b", items, ','));

  Fields fields = {"old"};
  VSplitStdString<char>("a,b,", fields, ',');
  EXPECT_EQ(fields, (Fields{"a", "b", ""}));
  EXPECT_FALSE(VSplitStdStringQuoted<char>("a,\"b,", fields, ','));
  EXPECT_EQ(fields, (Fields{"a", "\"b,"}));
}

TEST(Tokenize, Joins) {
  // An item is quoted if it contains one of the special characters; with a quote pair but no
  // special characters, each item is quoted. A leading empty item leaves no delimiter even with
  // Keep, so that result does not split back into the same items.
  const struct {
    Fields items;
    const char* quotePair;
    const char* special;
    JoinEmpty empty;
    const char* joined;
  } cases[] = {
      {{"a", "", "b"}, "", "", JoinEmpty::Omit, "a,b"},
      {{"a", "", "b"}, "[]", " ", JoinEmpty::Quote, "a,[],b"},
      {{"a", "", "b"}, "", "", JoinEmpty::Keep, "a,,b"},
      {{"", "a"}, "", "", JoinEmpty::Keep, "a"},
      {{"a b", "c"}, "[]", " ,", JoinEmpty::Omit, "[a b],c"},
      {{"a b", "c"}, "'", "", JoinEmpty::Omit, "'a b','c'"},
  };
  for (const auto& [items, quotePair, special, empty, joined] : cases) {
    EXPECT_EQ(VJoinStrings(ToArray(items), ",", quotePair, special, empty), joined);
    EXPECT_EQ(VJoinStdStrings(items, ",", quotePair, special, empty), joined);
  }
  EXPECT_EQ(VJoinStrings(ToArray({"a", "b"}), ", "), "a, b");
  EXPECT_EQ(VQuoteStdString<char>("a b", "'", " "), "'a b") << "one quote only opens";
}

TEST(Tokenize, Escapes) {
  // The escape character has to be escaped as well, or the backslash before c would be taken for
  // an escape on the way back.
  const VString escaped = VEscapeString(VString("a;b\\c"), ";", "\\");
  EXPECT_EQ(escaped, "a\\;b\\\\c");
  EXPECT_EQ(VUnescapeString(escaped, "\\"), "a;b\\c");
}

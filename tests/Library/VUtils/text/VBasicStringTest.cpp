/*
 * Exercises the string class in both widths: editing, searching, comparing, cutting, growing and
 * converting. Copies share one buffer until one of them is changed, so many checks compare c_str()
 * pointers to see whether text is shared, or look at a second string to see that it was left
 * alone. The secure mode travels with text through copies, moves, sums and conversions. The
 * conversion tests expect UTF-8 bytes and therefore need a UTF-8 locale.
 */
#include "Library/VUtils/text/VBasicString.h"

#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "Library/VUtils/text/IString.h"

// Every test runs for both widths; a String is made from a literal of either.
template <class C>
class VBasicStringTest : public testing::Test {
 protected:
  using String = VBasicString<C>;

  static std::string Narrow(const String& text) {
    return VString(text.c_str(), text.length()).c_str();
  }
};
using Widths = testing::Types<char, wchar_t>;
TYPED_TEST_SUITE(VBasicStringTest, Widths);

TYPED_TEST(VBasicStringTest, EditsLeaveCopiesAlone) {
  using String = typename TestFixture::String;
  const struct {
    const char* text;
    std::function<void(String&)> edit;
    const char* expected;
  } cases[] = {
      {"abc", [](String& s) { s.Append('d'); }, "abcd"},
      {"abc", [](String& s) { s.Insert(3, String("de").c_str(), 2); }, "abcde"},
      {"abc", [](String& s) { s.Insert(0, "xy", 2); }, "xyabc"},
      {"abc", [](String& s) { s.Insert(1, L"xy", 2); }, "axybc"},
      {"abcdef", [](String& s) { s.erase(2, 100); }, "ab"},
      {"abcdef", [](String& s) { s.Delete(1, 2); }, "adef"},
      {"abc", [](String& s) { s.SetAt(1, 'x'); }, "axc"},
      {"abab", [](String& s) { EXPECT_EQ(s.Replace('a', 'x'), 2); }, "xbxb"},
      {"aXbXcX", [](String& s) { EXPECT_EQ(s.Remove('X'), 3); }, "abc"},
      {"aBc1", [](String& s) { s.MakeUpper(); }, "ABC1"},
      {"aBc1", [](String& s) { s.MakeLower(); }, "abc1"},
      {" \t a b \r\n", [](String& s) { s.Trim(); }, "a b"},
      {" \n", [](String& s) { s.Trim(); }, ""},
      {"/home//", [](String& s) { s.TrimRight('/'); }, "/home"},
      {"///", [](String& s) { s.TrimRight('/'); }, ""},
      {"abc", [](String& s) { s.SetLength(1); }, "a"},
      {"abc", [](String& s) { s.Empty(); }, ""},
      {"abc", [](String& s) { s = "other"; }, "other"},
      {"abc", [](String& s) { s = L"other"; }, "other"},
  };
  for (const auto& c : cases) {
    const String original(c.text);
    String edited = original;
    // Makes sure the buffer really is shared before the edit; otherwise an unchanged original
    // would prove nothing about separating the two.
    EXPECT_EQ(edited.c_str(), original.c_str()) << "copies share their characters";
    c.edit(edited);
    EXPECT_EQ(edited, String(c.expected)) << c.text;
    EXPECT_EQ(original, String(c.text)) << c.expected;
  }
}

TYPED_TEST(VBasicStringTest, TextOfItsOwnStorageIsCopiedFirst) {
  using String = typename TestFixture::String;
  for (const size_t spare :
       {0, 100}) {  // growing frees the old block, room to spare moves the text
    String s("abcdef");
    s.SetCapacity(s.length() + spare);
    // The source lies inside the string being changed: cde starts at index 2. Making room at the
    // front moves or frees these characters, so they must be saved first.
    s.Insert(0, s.c_str() + 2, 3);
    EXPECT_EQ(s, String("cdeabcdef"));
    s = String("abc");
    s.Reserve(spare);
    s += s;
    EXPECT_EQ(s, String("abcabc"));
    // Assigns the tail of its own text: index 4 of abcabc leaves bc.
    s = s.c_str() + 4;
    EXPECT_EQ(s, String("bc"));
  }
}

TYPED_TEST(VBasicStringTest, ReplacesText) {
  using String = typename TestFixture::String;
  // Matches are taken from left to right without overlap, so aaa holds aa once and gives ba. The
  // inserted text is not searched again, or replacing b by bb would never end. An empty search
  // text matches nothing.
  const struct {
    const char *text, *search, *replacement;
    int count;
    const char* expected;
  } cases[] = {
      {"abab", "ab", "x", 2, "xx"}, {"xabyabz", "ab", "", 2, "xyz"}, {"aaa", "aa", "b", 1, "ba"},
      {"ab", "b", "bb", 1, "abb"},  {"cd", "ab", "x", 0, "cd"},      {"abc", "", "x", 0, "abc"},
      {"", "ab", "x", 0, ""},
  };
  for (const auto& c : cases) {
    String s(c.text);
    EXPECT_EQ(s.Replace(String(c.search).c_str(), String(c.replacement).c_str()), c.count);
    EXPECT_EQ(s, String(c.expected));
  }
  String removed("a-b-");
  // A null replacement counts as an empty one.
  EXPECT_EQ(removed.Replace(String("-").c_str(), nullptr), 2);
  EXPECT_EQ(removed, String("ab"));
}

TYPED_TEST(VBasicStringTest, ReplacesOneToken) {
  using String = typename TestFixture::String;
  // The result is the position just behind the inserted value, or npos if the token was not found.
  // In the first row alice goes in at 6 and ends at 11. Going on from there lets a caller replace
  // token after token without expanding a value that contains the token itself, as $USER2 does.
  const struct {
    const char *text, *token, *value;
    bool caseSensitive;
    size_t start, end;
    const char* expected;
  } cases[] = {
      {"/home/$user/in", "$USER", "alice", false, 0, 11, "/home/alice/in"},
      {"/home/$user/in", "$USER", "alice", true, 0, String::npos, "/home/$user/in"},
      {"$USER $USER", "$USER", "$USER2", true, 1, 12, "$USER $USER2"},
      {"$A", "$A", "", true, 0, 0, ""},
  };
  for (const auto& c : cases) {
    String text(c.text);
    EXPECT_EQ(ReplaceToken(text, String(c.token).c_str(), String(c.value).c_str(), c.caseSensitive,
                           c.start),
              c.end);
    EXPECT_EQ(text, String(c.expected));
  }
}

TYPED_TEST(VBasicStringTest, Searches) {
  using String = typename TestFixture::String;
  // Position 6, the length of the text, is still a valid place to start: the empty text is found
  // there and a letter is not.
  const String s("abcabc");
  EXPECT_EQ(s.find(String("bc"), 2), 4u);
  EXPECT_EQ(s.find(String(""), 6), 6u);
  EXPECT_EQ(s.find(String("a"), 6), String::npos);
  EXPECT_EQ(s.Find('c', 3), 5);
  // Find reports a miss as -1, while the lower-case find functions return npos.
  EXPECT_EQ(s.Find('x'), -1);
  EXPECT_EQ(s.ReverseFind('b'), 4);
  EXPECT_EQ(s.find_first_of(String("xcb").c_str()), 1u);
  EXPECT_EQ(String().find_first_of(String("a").c_str()), String::npos);
  EXPECT_GT(s.Compare({}), 0);
  EXPECT_EQ(String().CompareNoCase({}), 0);
}

TYPED_TEST(VBasicStringTest, PositionsPastTheEndThrowAndChangeNothing) {
  using String = typename TestFixture::String;
  // The length itself is a valid position for inserting and searching but not for SetAt, which
  // needs an existing character. Delete refuses a range that runs past the end, where erase merely
  // cuts its count. The npos row matters because 2 + npos wraps around to 1 and would look like a
  // small range.
  const struct {
    std::function<void(String&)> edit;
    const char* what;
  } cases[] = {
      {[](String& s) { s.find('a', 7); }, "VString"},
      {[](String& s) { s.Insert(7, 'a'); }, "VString"},
      {[](String& s) { s.Insert(7, L"a", 1); }, "VString"},
      {[](String& s) { s.SetAt(6, 'a'); }, "VString"},
      {[](String& s) { s.Delete(2, 5); }, "VString"},
      {[](String& s) { s.Delete(2, String::npos); }, "VString"},
      {[](String& s) { s.erase(7, 1); }, "VString::erase(pos) out of range"},
  };
  for (const auto& c : cases) {
    String s("abcdef");
    try {
      c.edit(s);
      ADD_FAILURE() << "nothing thrown";
    } catch (const std::out_of_range& error) {
      EXPECT_STREQ(error.what(), c.what);
    }
    EXPECT_EQ(s, String("abcdef"));
  }
}

TYPED_TEST(VBasicStringTest, Compares) {
  using String = typename TestFixture::String;
  // Natural order compares runs of digits by value, so file10 comes after file2 and 1.10 after
  // 1.9. It ignores case. Where the values are equal, as in a12 and a012, the plain text decides,
  // and 1 sorts after 0.
  const struct {
    const char *a, *b;
    int exact, noCase, natural;  // the sign
  } cases[] = {
      {"ab", "ab", 0, 0, 0},
      {"ab", "abc", -1, -1, -1},
      {"abd", "abc", 1, 1, 1},
      {"ABC", "abc", -1, 0, 0},
      {"", "a", -1, -1, -1},
      {"file10", "file2", -1, -1, 1},
      {"File10", "file10", -1, 0, 0},
      {"a12", "a012", 1, 1, 1},
      {"v1.10.3", "v1.9.12", -1, -1, 1},
      {"99999999999999999999999", "1", 1, 1, 1},  // no number that fits: compared as text
  };
  // Reduces a result to -1, 0 or 1, since only its sign is compared here.
  const auto sign = [](int order) { return (order > 0) - (order < 0); };
  for (const auto& c : cases) {
    const String a(c.a), b(c.b);
    EXPECT_EQ(sign(a.Compare(b)), c.exact) << c.a << " " << c.b;
    EXPECT_EQ(sign(a.CompareNoCase(b)), c.noCase) << c.a << " " << c.b;
    EXPECT_EQ(sign(a.CompareNatural(b)), c.natural) << c.a << " " << c.b;
    // Swapping the operands must flip the sign, or sorting by this order would not be consistent.
    EXPECT_EQ(sign(b.CompareNatural(a)), -c.natural) << c.a << " " << c.b;
    EXPECT_EQ(a < b, c.exact < 0);
    EXPECT_EQ(a.c_str() >= b, c.exact >= 0);
    EXPECT_EQ(a != b.c_str(), c.exact != 0);
  }
}

TYPED_TEST(VBasicStringTest, TakesParts) {
  using String = typename TestFixture::String;
  // The source is secure to show that a real part does not take over the mode: a caller who cuts a
  // secret has to mark the piece again.
  const String s("abcdef", StringMode::Secure);
  const struct {
    String part;
    const char* expected;
  } cases[] = {
      {s.Left(0), ""},
      {s.Left(2), "ab"},
      {s.Right(2), "ef"},
      {s.Mid(2, 2), "cd"},
      {s.Mid(4), "ef"},
      {s.Mid(6, 5), ""},
      {s.PrefixInSet(String("cba").c_str()), "abc"},
      {s.PrefixInSet(String("").c_str()), ""},
      {s.PrefixNotInSet(String("xe").c_str()), "abcd"},
      {String::CommonPrefix(s, String("abCx"), true), "ab"},
      {String::CommonPrefix(s, String("abCx"), false), "abc"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.part, String(c.expected));
    EXPECT_FALSE(c.part.IsSecure()) << c.expected;
  }
  // Right(9) asks for more than there is and gets the whole text, and an empty set stops
  // PrefixNotInSet nowhere.
  for (const String& whole :
       {s.Left(6), s.Right(9), s.Mid(0), s.PrefixNotInSet(String("").c_str())}) {
    EXPECT_EQ(whole.c_str(), s.c_str()) << "the whole text is shared";
  }
}

TYPED_TEST(VBasicStringTest, GrowsToTwiceWhatIsNeeded) {
  using String = typename TestFixture::String;
  String s;
  // The room doubles what is needed at the moment it runs out: the first character gives 2, the
  // third 6 and the seventh 14.
  for (const size_t room : {2, 2, 6, 6, 6, 6, 14, 14}) {
    s.Append('x');
    EXPECT_EQ(s.GetCapacity(), room);
  }
  const String other = s;
  // The text is shared with other at this point, so GetBuffer has to hand out a separate block
  // that still holds the eight characters.
  typename String::Char* buffer = s.GetBuffer(10);
  EXPECT_EQ(s.GetCapacity(), 10u) << "exactly what is asked";
  EXPECT_EQ(buffer[7], 'x');
  buffer[8] = 'y';
  // Writing through the pointer does not change the length; SetLength must follow to make the
  // ninth character part of the text.
  s.SetLength(9);
  EXPECT_EQ(s, String("xxxxxxxxy"));
  EXPECT_EQ(other, String("xxxxxxxx"));
}

TYPED_TEST(VBasicStringTest, KeepsInnerNulCharacters) {
  using String = typename TestFixture::String;
  // The explicit lengths matter: a literal read up to its first NUL would lose the rest. Five
  // characters less the erased a leave four.
  String s("a\0b", 3);
  s.Append(String("c\0", 2).c_str(), 2);
  s.erase(0, 1);
  EXPECT_EQ(typename String::View(s), typename String::View(String("\0bc\0", 4)));
  EXPECT_EQ(typename String::Other(s).length(), 4u);
}

TYPED_TEST(VBasicStringTest, SecureModeFollowsTheText) {
  using String = typename TestFixture::String;
  const String secure("key", StringMode::Secure);
  String normal("text");

  String kept = secure;
  // The text has to be copied into a buffer of its own here. Sharing the one of normal would
  // either lose the mode or mark normal as well.
  kept = normal;
  EXPECT_TRUE(kept.IsSecure()) << "a secure string stays secure";
  EXPECT_FALSE(normal.IsSecure()) << "but marks nobody else's buffer";
  kept = String("moved");
  EXPECT_TRUE(kept.IsSecure());
  // Neither shortening to nothing nor emptying ends the mode, so text added later is still treated
  // as secret.
  kept.SetLength(0);
  kept.Empty();
  kept.Append('x');
  EXPECT_TRUE(kept.IsSecure());

  String sharing = normal;
  // In the other direction sharing is possible: a normal string simply takes the secure buffer.
  sharing = secure;
  EXPECT_EQ(sharing.c_str(), secure.c_str());

  String marked = normal;
  // The buffer is still shared with normal, so marking must separate the two first.
  marked.MakeSecure();
  EXPECT_TRUE(marked.IsSecure());
  EXPECT_FALSE(normal.IsSecure());

  EXPECT_TRUE((normal + secure).IsSecure());
  EXPECT_TRUE((secure + normal).IsSecure());
  EXPECT_TRUE(typename String::Other(secure).IsSecure());

  String source = secure;
  normal = std::move(source);
  EXPECT_TRUE(normal.IsSecure());
  // A string that was moved from is empty and back in normal mode, so it can be used again like a
  // new one.
  EXPECT_TRUE(source.IsEmpty());
  EXPECT_FALSE(source.IsSecure());

  VStringI narrow;
  // The mode also has to pass through the interface and the change of width.
  VBasicStringI<TypeParam>(secure).CopyTo(narrow);
  EXPECT_EQ(narrow, "key");
  EXPECT_TRUE(narrow.IsSecure());
  // Left(1) of an empty text covers all of it, so this is the whole string with its mode and not a
  // part.
  EXPECT_TRUE(String("", StringMode::Secure).Left(1).IsSecure());
}

TEST(IString, TakesTextOfEitherWidth) {
  VStringI narrow;
  VUnicodeStringI wide;
  // Reached only through the interface, both strings take the same calls, and each converts what
  // arrives in the other width.
  for (IString* text : {static_cast<IString*>(&narrow), static_cast<IString*>(&wide)}) {
    EXPECT_TRUE(text->IsEmpty());
    text->Assign(L"caf\u00E9");
    text->Append("\xC3\xA9!");
    text->Append(L"abc", 2);
  }
  EXPECT_EQ(narrow, "caf\xC3\xA9\xC3\xA9!ab");
  EXPECT_EQ(wide, L"caf\u00E9\u00E9!ab");
}

TEST(VBasicString, ConvertsThroughTheLocale) {
  EXPECT_EQ(VUnicodeString("caf\xC3\xA9"), L"caf\u00E9");
  EXPECT_EQ(VString(L"caf\u00E9"), "caf\xC3\xA9");
  // Bytes that do not fit the locale make the whole result empty, whereas a wide character that
  // does not fit becomes a question mark.
  EXPECT_TRUE(VUnicodeString("caf\xE9").IsEmpty());
  EXPECT_EQ(VString(L"a\xD800z"), "a?z");
  EXPECT_EQ(VString(L'\u20AC'), "\xE2\x82\xAC");

  VString narrow("<");
  narrow += L'\u20AC';
  // The position counts bytes in a narrow string, and the one wide character inserted there
  // becomes two bytes.
  narrow.Insert(1, L"\u00E9", 1);
  EXPECT_EQ(narrow, "<\xC3\xA9\xE2\x82\xAC");
  VUnicodeString wide(L"<");
  // Text that cannot be converted adds nothing and leaves what is already there, so the next
  // append follows directly.
  wide.Append("\xFF");
  wide.Append("\xC3\xA9");
  EXPECT_EQ(wide, L"<\u00E9");

  std::ostringstream out;
  out << wide << narrow;
  EXPECT_EQ(out.str(), "<\xC3\xA9<\xC3\xA9\xE2\x82\xAC");
}

/*
 * Runs a table of patterns and names through VMatchWildcard, whose third argument makes upper and
 * lower case differ, then gives it two patterns that are costly to match, and last checks that
 * escaping and unescaping undo each other.
 */
#include "Library/VUtils/text/Wildcard.h"

#include <gtest/gtest.h>

TEST(Wildcard, Matches) {
  const struct {
    // A leading dot has to be matched by a dot of the pattern, so '*.txt' misses '.hidden.txt'. A
    // range that runs backwards, such as [c-a], holds nothing.
    const wchar_t* pattern;
    const wchar_t* name;
    bool matches;
  } cases[] = {
      {L"*.txt", L".hidden.txt", false},
      {L".*", L".hidden.txt", true},
      {L"*", L"", true},
      {L"a*?", L"ab", true},
      {L"a*?", L"a", false},
      {L"*ab*c", L"aabxc", true},
      {L"*ab*c", L"aabxcd", false},
      {L"report??.log", L"REPORT01.LOG", true},
      {L"\\*x", L"*x", true},
      {L"\\*x", L"ax", false},
      {L"a\\", L"ab", false},
      {L"[a-c]x", L"bx", true},
      {L"[!a-c]x", L"bx", false},
      {L"[^a-c]x", L"dx", true},
      {L"[c-a]x", L"bx", false},
      {L"[a-]x", L"ax", false},
      {L"[-a]x", L"-x", true},
      {L"[a", L"a", false},
      // A name that is the pattern matches, also behind a '*'.
      {L"a[1]", L"a[1]", true},
      {L"a[1]", L"a1", true},
      {L"*b[1]", L"a-b[1]", true},
  };
  for (const auto& [pattern, name, matches] : cases) {
    EXPECT_EQ(VMatchWildcard(pattern, name, false), matches) << testing::PrintToString(pattern);
  }
  EXPECT_FALSE(VMatchWildcard(L"A", L"a", true));
}

TEST(Wildcard, HostilePatternEndsAtOnce) {
  std::wstring pattern;
  // A matcher that went back to every one of the 500 stars would try a vast number of ways to
  // split the 5000 letters.
  for (int i = 0; i < 500; ++i) pattern += L"*a";
  EXPECT_FALSE(VMatchWildcard(pattern + L"b", std::wstring(5000, L'a'), true));
  // Too long: each character of a name would be compared with the whole set.
  EXPECT_FALSE(VMatchWildcard(L"*[" + std::wstring(32'000, L'b') + L"a]", L"a", true));
}

TEST(Wildcard, Escapes) {
  // The '*' at 2 is escaped, so the first live wildcard is the '?' at 4.
  EXPECT_EQ(VFindWildcardChar(L"a\\*b?"), 4u);
  EXPECT_EQ(VFindWildcardChar(L"abc\\"), std::wstring_view::npos);
  const VUnicodeString escaped = VEscapeWildcards(L"a*[\\");
  EXPECT_EQ(escaped, L"a\\*\\[\\\\");
  EXPECT_EQ(VRemoveWildcardEscapes(escaped), L"a*[\\");
  EXPECT_EQ(VRemoveWildcardEscapes(L"a\\"), L"a\\");
}

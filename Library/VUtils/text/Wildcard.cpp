#include "Library/VUtils/text/Wildcard.h"

#include <algorithm>
#include <cwctype>
#include <string>

#include "Library/VUtils/text/Tokenize.h"

// Whether the set that begins at pattern[*at] holds `ch`; moves *at behind it. A '-' that ends the
// set without closing its range, a range that runs backwards and a missing ']' match nothing.
static bool MatchSet(std::wstring_view pattern, size_t* at, wchar_t ch) {
  size_t p = *at + 1;
  const bool negated = p < pattern.size() && (pattern[p] == L'^' || pattern[p] == L'!');
  if (negated) ++p;

  const size_t first = p;
  bool found = false;
  for (; p < pattern.size() && pattern[p] != L']'; ++p) {
    if (pattern[p] != L'-' || p == first) {
      found |= pattern[p] == ch;
      continue;
    }
    const wchar_t from = pattern[p - 1];
    if (++p == pattern.size() || pattern[p] == L']' || pattern[p] < from) return false;
    found |= from <= ch && ch <= pattern[p];
  }
  if (p == pattern.size()) return false;
  *at = p + 1;
  return found != negated;
}

// One character against the pattern at *at, which moves on when it matches.
static bool MatchOne(std::wstring_view pattern, size_t* at, wchar_t ch) {
  size_t p = *at;
  if (p == pattern.size()) return false;
  if (pattern[p] == L'[') return MatchSet(pattern, at, ch);
  if (pattern[p] == L'\\') {
    if (++p == pattern.size() || pattern[p] != ch) return false;
  } else if (pattern[p] != L'?' && pattern[p] != ch) {
    return false;
  }
  *at = p + 1;
  return true;
}

static bool Match(std::wstring_view pattern, std::wstring_view name) {
  const auto ends = std::mismatch(pattern.rbegin(), pattern.rend(), name.rbegin(), name.rend());
  const size_t sameEnd = static_cast<size_t>(ends.first - pattern.rbegin());

  size_t p = 0;
  size_t n = 0;
  // Where to go on after a mismatch: the latest '*' takes one more character. Earlier ones need no
  // second try, as the latest one can take all that they could.
  size_t afterStar = std::wstring_view::npos;
  size_t starTaken = 0;
  for (;;) {
    const size_t rest = pattern.size() - p;
    if (rest == name.size() - n && rest <= sameEnd) return true;

    if (rest > 0 && pattern[p] == L'*') {
      p = pattern.find_first_not_of(L'*', p);
      if (p == pattern.npos) return true;
      afterStar = p;
      starTaken = n;
    } else if (n < name.size() && MatchOne(pattern, &p, name[n])) {
      ++n;
    } else {
      if (afterStar == pattern.npos || n == name.size()) return false;
      p = afterStar;
      n = ++starTaken;
    }
  }
}

bool VMatchWildcard(std::wstring_view pattern, std::wstring_view name, bool caseSensitive) {
  // Four times the longest name: enough for a set or an escape in place of each character.
  constexpr size_t kLongestPattern = 1024;
  if (pattern.size() > kLongestPattern) return false;
  if (name.starts_with(L'.') && !pattern.starts_with(L'.')) return false;
  if (caseSensitive) return Match(pattern, name);

  std::wstring upperPattern(pattern);
  std::wstring upperName(name);
  std::ranges::transform(upperPattern, upperPattern.begin(), towupper);
  std::ranges::transform(upperName, upperName.begin(), towupper);
  return Match(upperPattern, upperName);
}

size_t VFindWildcardChar(std::wstring_view text) {
  size_t at = text.find_first_of(L"*?[\\");
  while (at != text.npos && text[at] == L'\\') at = text.find_first_of(L"*?[\\", at + 2);
  return at;
}

VUnicodeString VEscapeWildcards(const VUnicodeString& text) {
  return VEscapeString(text, L"*?[", L"\\");
}

VUnicodeString VRemoveWildcardEscapes(const VUnicodeString& text) {
  VUnicodeString plain;
  for (size_t i = 0; i < text.length(); ++i) {
    if (text[i] == L'\\' && i + 1 < text.length()) ++i;
    plain += text[i];
  }
  return plain;
}

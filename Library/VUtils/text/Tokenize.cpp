#include "Library/VUtils/text/Tokenize.h"

// Gives each field to `add`. Lists hold anything that converts to a view.
template <class C, class List, class Add>
static bool ForEachField(std::basic_string_view<C> text, const List& delimiters,
                         const List& quotePairs, bool skipEmpty, bool stripQuotes, Add add) {
  using View = std::basic_string_view<C>;
  if (text.empty()) return true;

  std::basic_string<C> field;
  size_t start = 0;  // of the part that isn't in `field` yet
  size_t at = 0;
  bool quoted = false;
  C closing = 0;
  bool keepEmpty = !skipEmpty;

  const auto delimiterLength = [&]() -> size_t {
    for (const View delimiter : delimiters) {
      if (!delimiter.empty() && text.substr(at).starts_with(delimiter)) return delimiter.size();
    }
    return 0;
  };
  const auto opensQuote = [&] {
    for (const View pair : quotePairs) {
      if (pair.size() < 2 || pair[0] != text[at]) continue;
      closing = pair[1];
      return true;
    }
    return false;
  };
  const auto finishField = [&] {
    field += text.substr(start, at - start);
    if (keepEmpty || !field.empty()) add(View(field));
    field.clear();
  };
  const auto passQuote = [&] {
    if (stripQuotes) {
      field += text.substr(start, at - start);
      start = at + 1;
    }
    ++at;
  };

  while (at < text.size()) {
    if (quoted) {
      if (text[at] == closing) {
        passQuote();
        quoted = false;
      } else {
        ++at;
      }
    } else if (opensQuote()) {
      passQuote();
      quoted = true;
      keepEmpty = true;  // a field in quotes counts even when nothing is in them
    } else if (const size_t length = delimiterLength()) {
      finishField();
      at += length;
      start = at;
      keepEmpty = !skipEmpty;
    } else {
      ++at;
    }
  }
  finishField();
  return !quoted;
}

template <class C>
bool VBasicString<C>::Tokenize(VArray<VBasicString>& out, const VArray<VBasicString>& delimiters,
                               const VArray<VBasicString>& quotePairs, bool skipEmpty,
                               bool stripQuotes) const {
  out.RemoveAll();
  return ForEachField<C>(*this, delimiters, quotePairs, skipEmpty, stripQuotes,
                         [&](View field) { out.Add(VBasicString(field)); });
}

template <class C>
static bool TokenizeStandard(std::basic_string_view<C> text, std::vector<std::basic_string<C>>& out,
                             const std::vector<std::basic_string<C>>& delimiters,
                             const std::vector<std::basic_string<C>>& quotePairs, bool skipEmpty,
                             bool stripQuotes) {
  out.clear();
  return ForEachField(text, delimiters, quotePairs, skipEmpty, stripQuotes,
                      [&](std::basic_string_view<C> field) { out.emplace_back(field); });
}

bool VTokenizeStdString(std::string_view text, std::vector<std::string>& out,
                        const std::vector<std::string>& delimiters,
                        const std::vector<std::string>& quotePairs, bool skipEmpty,
                        bool stripQuotes) {
  return TokenizeStandard(text, out, delimiters, quotePairs, skipEmpty, stripQuotes);
}

bool VTokenizeStdString(std::wstring_view text, std::vector<std::wstring>& out,
                        const std::vector<std::wstring>& delimiters,
                        const std::vector<std::wstring>& quotePairs, bool skipEmpty,
                        bool stripQuotes) {
  return TokenizeStandard(text, out, delimiters, quotePairs, skipEmpty, stripQuotes);
}

template <class C>
static bool Split(const C* text, VArray<VBasicString<C>>& out, C delimiter, bool keepQuoted) {
  using View = std::basic_string_view<C>;
  static constexpr C kDoubleQuotes[] = {'"', '"'};
  std::vector<View> quotePairs;
  if (keepQuoted) quotePairs.push_back(View(kDoubleQuotes, 2));

  out.RemoveAll();
  return ForEachField<C>(text ? View(text) : View(), std::vector{View(&delimiter, 1)}, quotePairs,
                         false, false, [&](View field) { out.Add(VBasicString<C>(field)); });
}

void VSplitString(const char* text, VArray<VString>& out, char delimiter) {
  Split(text, out, delimiter, false);
}
void VSplitString(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter) {
  Split(text, out, delimiter, false);
}
bool VSplitStringQuoted(const char* text, VArray<VString>& out, char delimiter) {
  return Split(text, out, delimiter, true);
}
bool VSplitStringQuoted(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter) {
  return Split(text, out, delimiter, true);
}

template <class C>
VBasicString<C> VJoinStrings(const VArray<VBasicString<C>>& items, const C* separator,
                             const std::type_identity_t<C>* quotePair,
                             const std::type_identity_t<C>* specialCharacters, JoinEmpty empty) {
  VBasicString<C> quotes(quotePair);
  if (quotes.length() == 1) quotes += quotes[0];

  VBasicString<C> joined;
  for (const VBasicString<C>& item : items) {
    if (item.IsEmpty() && empty == JoinEmpty::Omit) continue;
    if (!joined.IsEmpty()) joined += separator;
    if (!item.IsEmpty()) {
      joined += VQuoteString<C>(item, quotes.c_str(), specialCharacters);
    } else if (empty == JoinEmpty::Quote) {
      joined += quotes;
    }
  }
  return joined;
}

template <class C>
VBasicString<C> VQuoteString(const VBasicString<C>& text, const C* quotePair,
                             const C* specialCharacters) {
  if (!quotePair || !*quotePair) return text;
  if (specialCharacters && *specialCharacters &&
      text.find_first_of(specialCharacters) == text.npos) {
    return text;
  }
  VBasicString<C> quoted(quotePair, 1);
  quoted += text;
  if (quotePair[1]) quoted += quotePair[1];
  return quoted;
}

template <class C>
VBasicString<C> VEscapeString(const VBasicString<C>& text, const C* specialCharacters,
                              const C* escape) {
  const std::basic_string_view<C> special(specialCharacters);
  VBasicString<C> escaped;
  escaped.Reserve(text.length());
  for (const C ch : std::basic_string_view<C>(text)) {
    if (ch == *escape || special.find(ch) != special.npos) escaped += escape;
    escaped += ch;
  }
  return escaped;
}

template <class C>
VBasicString<C> VUnescapeString(const VBasicString<C>& text, const C* escape) {
  VBasicString<C> plain;
  plain.Reserve(text.length());
  bool literal = false;
  for (const C ch : std::basic_string_view<C>(text)) {
    if (ch == *escape && !literal) {
      literal = true;
      continue;
    }
    plain += ch;
    literal = false;
  }
  return plain;
}

#define BOTH_WIDTHS(C)                                                                       \
  template bool VBasicString<C>::Tokenize(VArray<VBasicString<C>>&,                          \
                                          const VArray<VBasicString<C>>&,                    \
                                          const VArray<VBasicString<C>>&, bool, bool) const; \
  template VBasicString<C> VJoinStrings(const VArray<VBasicString<C>>&, const C*, const C*,  \
                                        const C*, JoinEmpty);                                \
  template VBasicString<C> VQuoteString(const VBasicString<C>&, const C*, const C*);         \
  template VBasicString<C> VEscapeString(const VBasicString<C>&, const C*, const C*);        \
  template VBasicString<C> VUnescapeString(const VBasicString<C>&, const C*);
BOTH_WIDTHS(char)
BOTH_WIDTHS(wchar_t)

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

// Empties a list and answers what adds fields to it.
template <class C>
static auto Refill(VArray<VBasicString<C>>& out) {
  out.RemoveAll();
  return [&out](std::basic_string_view<C> field) { out.Add(VBasicString<C>(field)); };
}
template <class C>
static auto Refill(std::vector<std::basic_string<C>>& out) {
  out.clear();
  return [&out](std::basic_string_view<C> field) { out.emplace_back(field); };
}

template <class C>
bool VBasicString<C>::Tokenize(VArray<VBasicString>& out, const VArray<VBasicString>& delimiters,
                               const VArray<VBasicString>& quotePairs, bool skipEmpty,
                               bool stripQuotes) const {
  return ForEachField<C>(*this, delimiters, quotePairs, skipEmpty, stripQuotes, Refill(out));
}

bool VTokenizeStdString(std::string_view text, std::vector<std::string>& out,
                        const std::vector<std::string>& delimiters,
                        const std::vector<std::string>& quotePairs, bool skipEmpty,
                        bool stripQuotes) {
  return ForEachField(text, delimiters, quotePairs, skipEmpty, stripQuotes, Refill(out));
}

bool VTokenizeStdString(std::wstring_view text, std::vector<std::wstring>& out,
                        const std::vector<std::wstring>& delimiters,
                        const std::vector<std::wstring>& quotePairs, bool skipEmpty,
                        bool stripQuotes) {
  return ForEachField(text, delimiters, quotePairs, skipEmpty, stripQuotes, Refill(out));
}

template <class C, class List>
static bool Split(std::basic_string_view<C> text, List& out, C delimiter, bool keepQuoted) {
  using View = std::basic_string_view<C>;
  static constexpr C kDoubleQuotes[] = {'"', '"'};
  std::vector<View> quotePairs;
  if (keepQuoted) quotePairs.push_back(View(kDoubleQuotes, 2));
  return ForEachField(text, std::vector{View(&delimiter, 1)}, quotePairs, false, false,
                      Refill(out));
}

template <class C>
void VSplitStdString(const std::basic_string<C>& text, std::vector<std::basic_string<C>>& out,
                     C delimiter) {
  Split<C>(text, out, delimiter, false);
}
template <class C>
bool VSplitStdStringQuoted(const std::basic_string<C>& text, std::vector<std::basic_string<C>>& out,
                           C delimiter) {
  return Split<C>(text, out, delimiter, true);
}

template <class C>
static std::basic_string_view<C> ToView(const C* text) {
  return text ? std::basic_string_view<C>(text) : std::basic_string_view<C>();
}

void VSplitString(const char* text, VArray<VString>& out, char delimiter) {
  Split(ToView(text), out, delimiter, false);
}
void VSplitString(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter) {
  Split(ToView(text), out, delimiter, false);
}
bool VSplitStringQuoted(const char* text, VArray<VString>& out, char delimiter) {
  return Split(ToView(text), out, delimiter, true);
}
bool VSplitStringQuoted(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter) {
  return Split(ToView(text), out, delimiter, true);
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
static std::basic_string<C> ToStandard(const VBasicString<C>& text) {
  return {text.c_str(), text.length()};
}

template <class C>
std::basic_string<C> VJoinStdStrings(const std::vector<std::basic_string<C>>& items,
                                     const C* separator, const std::type_identity_t<C>* quotePair,
                                     const std::type_identity_t<C>* specialCharacters,
                                     JoinEmpty empty) {
  VArray<VBasicString<C>> copies;
  for (const std::basic_string_view<C> item : items) copies.Add(VBasicString<C>(item));
  return ToStandard(VJoinStrings(copies, separator, quotePair, specialCharacters, empty));
}

template <class C>
std::basic_string<C> VQuoteStdString(const std::basic_string<C>& text, const C* quotePair,
                                     const C* specialCharacters) {
  return ToStandard(
      VQuoteString(VBasicString<C>(std::basic_string_view<C>(text)), quotePair, specialCharacters));
}

template <class C>
VBasicString<C> VEscapeString(const VBasicString<C>& text, const C* specialCharacters,
                              const C* escape) {
  const std::basic_string_view<C> special(specialCharacters);
  VBasicString<C> escaped(std::basic_string_view<C>(), text.GetMode());
  escaped.Reserve(text.length());
  for (const C ch : std::basic_string_view<C>(text)) {
    if (ch == *escape || special.find(ch) != special.npos) escaped += escape;
    escaped += ch;
  }
  return escaped;
}

template <class C>
VBasicString<C> VUnescapeString(const VBasicString<C>& text, const C* escape) {
  VBasicString<C> plain(std::basic_string_view<C>(), text.GetMode());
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

#define BOTH_WIDTHS(C)                                                                            \
  template bool VBasicString<C>::Tokenize(VArray<VBasicString<C>>&,                               \
                                          const VArray<VBasicString<C>>&,                         \
                                          const VArray<VBasicString<C>>&, bool, bool) const;      \
  template void VSplitStdString(const std::basic_string<C>&, std::vector<std::basic_string<C>>&,  \
                                C);                                                               \
  template bool VSplitStdStringQuoted(const std::basic_string<C>&,                                \
                                      std::vector<std::basic_string<C>>&, C);                     \
  template VBasicString<C> VJoinStrings(const VArray<VBasicString<C>>&, const C*, const C*,       \
                                        const C*, JoinEmpty);                                     \
  template std::basic_string<C> VJoinStdStrings(const std::vector<std::basic_string<C>>&,         \
                                                const C*, const C*, const C*, JoinEmpty);         \
  template VBasicString<C> VQuoteString(const VBasicString<C>&, const C*, const C*);              \
  template std::basic_string<C> VQuoteStdString(const std::basic_string<C>&, const C*, const C*); \
  template VBasicString<C> VEscapeString(const VBasicString<C>&, const C*, const C*);             \
  template VBasicString<C> VUnescapeString(const VBasicString<C>&, const C*);
BOTH_WIDTHS(char)
BOTH_WIDTHS(wchar_t)

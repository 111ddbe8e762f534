#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// Lists kept in one text: split, joined, quoted and escaped. VBasicString::Tokenize is the general
// splitter. All exist for both widths.
//
// A delimiter is a non-empty string; the first in the list that matches wins. A quote pair is a
// string of the opening and the closing character. An empty text has no fields at all.

// As VBasicString::Tokenize, for standard strings.
bool VTokenizeStdString(std::string_view text, std::vector<std::string>& out,
                        const std::vector<std::string>& delimiters,
                        const std::vector<std::string>& quotePairs, bool skipEmpty,
                        bool stripQuotes);
bool VTokenizeStdString(std::wstring_view text, std::vector<std::wstring>& out,
                        const std::vector<std::wstring>& delimiters,
                        const std::vector<std::wstring>& quotePairs, bool skipEmpty,
                        bool stripQuotes);

// At one character, empty fields kept.
void VSplitString(const char* text, VArray<VString>& out, char delimiter);
void VSplitString(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter);
// The same outside double quotes, which stay in the fields. False when a quote is left open.
bool VSplitStringQuoted(const char* text, VArray<VString>& out, char delimiter);
bool VSplitStringQuoted(const wchar_t* text, VArray<VUnicodeString>& out, wchar_t delimiter);

template <class C>
void VSplitStdString(const std::basic_string<C>& text, std::vector<std::basic_string<C>>& out,
                     C delimiter);
// No program calls this yet.
template <class C>
bool VSplitStdStringQuoted(const std::basic_string<C>& text, std::vector<std::basic_string<C>>& out,
                           C delimiter);

// What becomes of an empty item: left out, written as two quotes, or as nothing between separators.
// The joined text never begins with a separator, so Keep, too, leaves out empty items at the start.
enum class JoinEmpty { Omit, Quote, Keep };

template <class C>
VBasicString<C> VJoinStrings(const VArray<VBasicString<C>>& items, const C* separator,
                             const std::type_identity_t<C>* quotePair = nullptr,
                             const std::type_identity_t<C>* specialCharacters = nullptr,
                             JoinEmpty empty = JoinEmpty::Omit);
template <class C>
std::basic_string<C> VJoinStdStrings(const std::vector<std::basic_string<C>>& items,
                                     const C* separator,
                                     const std::type_identity_t<C>* quotePair = nullptr,
                                     const std::type_identity_t<C>* specialCharacters = nullptr,
                                     JoinEmpty empty = JoinEmpty::Omit);

// Puts the text in quotes when it holds a special character, or always when none are named. Quotes
// inside the text stay as they are.
template <class C>
VBasicString<C> VQuoteString(const VBasicString<C>& text, const C* quotePair,
                             const C* specialCharacters);
// No program calls this yet.
template <class C>
std::basic_string<C> VQuoteStdString(const std::basic_string<C>& text, const C* quotePair,
                                     const C* specialCharacters);

// Puts `escape` before each special character and before its own first character.
template <class C>
VBasicString<C> VEscapeString(const VBasicString<C>& text, const C* specialCharacters,
                              const C* escape);
// No program calls this yet.
template <class C>
VBasicString<C> VUnescapeString(const VBasicString<C>& text, const C* escape);

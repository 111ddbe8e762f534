#pragma once

#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Shell patterns for names: '*' any run of characters, '?' any one, '[a-z_]' one of a set, '[!a-z]'
// or '[^a-z]' one outside it, '\' the next character literally.

// A name that begins with '.' needs a pattern that does. A name that is the pattern itself,
// character for character, matches too. The time is at most the product of the two lengths.
// Patterns of more than 1024 characters match nothing.
bool VMatchWildcard(std::wstring_view pattern, std::wstring_view name, bool caseSensitive);

// Where the first '*', '?' or '[' without a '\' before it stands; npos when there is none.
size_t VFindWildcardChar(std::wstring_view text);

// Makes a pattern that matches only this text. No program calls this yet.
VUnicodeString VEscapeWildcards(const VUnicodeString& text);
// The text that such a pattern matches.
VUnicodeString VRemoveWildcardEscapes(const VUnicodeString& text);

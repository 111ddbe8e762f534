#pragma once

#include <cstdint>
#include <string>

#include "Library/VUtils/text/VBasicString.h"

// Numbers as text. Parsers write their value only on success and refuse what doesn't fit, a minus
// sign for unsigned ones included. `text` is NUL-terminated char or wchar_t; null fails. Bases are
// those of the C library: 0 takes 0x as hexadecimal and a leading 0 as octal.

// A number at the start; `consumed` counts the characters read, leading white space included.
template <class C>
bool VParseUInt16Prefix(const C* text, uint16_t* value, size_t* consumed);
// No program calls this yet.
template <class C>
bool VParseUInt32Prefix(const C* text, uint32_t* value, size_t* consumed, int base = 10);
template <class C>
bool VParseUInt64Prefix(const C* text, uint64_t* value, size_t* consumed, int base = 10);

// The whole text is one number, with white space around it at most.
template <class C>
bool VParseUInt16(const C* text, uint16_t* value);
template <class C>
bool VParseUInt32(const C* text, uint32_t* value, int base = 10);
template <class C>
bool VParseUInt64(const C* text, uint64_t* value, int base = 10);
template <class C>
bool VParseInt64(const C* text, int64_t* value);

// The number at the start, whatever follows it.
template <class C>
bool VToInt64(const C* text, int64_t* value);  // no program calls this yet

// White space, digits, white space. A text of blanks only counts as a number; an empty one doesn't.
template <class C>
bool VIsNumber(const C* text);  // no program calls this yet

// Octal for radix 8, upper-case hexadecimal for 16, else decimal.
template <class C = char, class Integer>
std::basic_string<C> VIntToString(Integer value, int radix = 10);

// wprintf conventions for one value.
VUnicodeString VFormatDouble(const wchar_t* format, double value);  // no program calls this yet

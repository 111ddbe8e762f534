#pragma once

#include <string>

#include "Library/VUtils/text/FormatArgument.h"

// The insert language of every text the suite shows or logs.
//
//   %1 %2 ..        the argument of that number, a text
//   %1!05d!         the same with flags, width, precision, size (h, l, I64) and conversion
//                   (d i u x X o p c s)
//   %n %t           a line feed, a tab
//   %% %. %! %space the character itself
//   %0              ends the text
//
// A malformed insert is printed as it stands, without its '%'. An insert whose argument is missing,
// or is a number where text is asked for or the reverse, gives nothing. Bytes that the locale can't
// decode come into wide text as those of file names do (Encoding.h), so formatting never fails.
namespace format_flags {
inline constexpr uint32_t kSingleLine = 0xFF;      // line breaks of the template become spaces
inline constexpr uint32_t kIgnoreInserts = 0x200;  // inserts are copied as they stand
inline constexpr uint32_t kFromSystem = 0x1000;  // for FormatMessage.h: the identifier is an errno
}  // namespace format_flags

std::string VFormatTextArgs(uint32_t flags, const char* text, FormatArguments arguments);
std::wstring VFormatTextArgs(uint32_t flags, const wchar_t* text, FormatArguments arguments);

// Adds the text to a string. If the string is secure, no other memory keeps the text.
template <class C>
void VAppendFormatted(VBasicString<C>& out, uint32_t flags, const C* text,
                      FormatArguments arguments);

template <class C, class... Arguments>
std::basic_string<C> VFormatText(uint32_t flags, const C* text, const Arguments&... arguments) {
  const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument()};
  return VFormatTextArgs(flags, text, FormatArguments(list, sizeof...(arguments)));
}

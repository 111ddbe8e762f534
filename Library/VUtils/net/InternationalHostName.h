#pragma once

#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Host names of any script and the ASCII form in which they are looked up: «bücher.example» is
// «xn--bcher-kva.example». Labels consist of letters, digits, inner hyphens and characters beyond
// ASCII, and keep their case. A final dot is dropped. On false, `out` is unchanged.
bool EncodeIdnLabel(std::wstring_view label, VString& out);
bool EncodeIdnHostName(std::wstring_view name, VString& out);
bool DecodeIdnHostName(std::string_view name, VUnicodeString& out);

// ASCII form for input that may be no host name, such as an address or a name with an underscore.
// False when there is none; `out` is then the text in the locale's encoding.
bool HostNameToAscii(const wchar_t* name, VString& out);
bool HostNameFromAscii(const char* name, VUnicodeString& out);  // no program calls this yet

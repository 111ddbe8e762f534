#pragma once

#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths are UTF-8 within the server; on disk they are bytes, which the locale reads as text. A name
// that it can't read keeps its bytes on the way to a client and back (see Encoding.h).

// False, with the last error msg::NoUnicodeMapping, for a path that no bytes on disk stand for.
bool ToSystemPath(const VString& path, std::string& native);
VString FromSystemPath(std::string_view native);

VUnicodeString PathToText(const VString& path);  // for messages

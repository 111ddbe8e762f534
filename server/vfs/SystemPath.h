#pragma once

#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths are UTF-8 within the server and bytes on disk. A name that doesn't decode keeps its bytes
// on the way to a client and back (see Encoding.h).

// False, with the last error msg::NoUnicodeMapping, for a path that can't be encoded.
bool ToSystemPath(const VString& path, std::string& native);
VString FromSystemPath(std::string_view native);

VUnicodeString PathToText(const VString& path);  // for messages

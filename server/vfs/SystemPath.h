#pragma once

#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths are UTF-8 within the server, and bytes on disk and for clients and other servers. A name
// that doesn't decode keeps its bytes (see Encoding.h), so that two names never become one.

// False, with the last error msg::NoUnicodeMapping, for a path that can't be encoded.
bool ToSystemPath(const VString& path, std::string& native);
VString FromSystemPath(std::string_view native);
VString ToPeerPath(const VString& path);
VString FromPeerPath(std::string_view bytes);

VUnicodeString PathToText(const VString& path);  // for messages

#pragma once

#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Paths are UTF-8 within the server. A system path is what the disk has, in the locale's encoding;
// a peer path is what clients and other servers that speak UTF-8 send and get. Bytes that don't
// decode are kept (see Encoding.h), so that two names never become one.

// False, with the last error msg::NoUnicodeMapping, for a path that can't be encoded.
bool ToSystemPath(const VString& path, std::string& native);
VString FromSystemPath(std::string_view native);
VString ToPeerPath(const VString& path);
VString FromPeerPath(std::string_view bytes);

VUnicodeString PathToText(const VString& path);  // the same path as wide text

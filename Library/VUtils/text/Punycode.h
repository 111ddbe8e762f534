#pragma once

#include <string>
#include <string_view>

// International host names in ASCII (RFC 3492), one label at a time and without its "xn--" prefix.
// False, with `out` empty, for text that has no such form.
bool VPunycodeEncode(std::wstring_view text, std::string& out);  // at most 2048 bytes
bool VPunycodeDecode(std::string_view text, std::wstring& out);

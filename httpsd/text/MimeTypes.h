#pragma once

#include <string_view>

// By the extension. Only what the browser client is made of has a type of its own; all else is
// "application/octet-stream".
std::string_view GetMimeTypeForPath(std::string_view path);

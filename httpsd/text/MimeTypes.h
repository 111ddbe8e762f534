#pragma once

#include <string_view>

inline constexpr std::string_view kUnknownMimeType = "application/octet-stream";

// By the extension. Only what the browser client is made of has a type of its own.
std::string_view GetMimeTypeForPath(std::string_view path);

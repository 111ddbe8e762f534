#pragma once

#include <string_view>

inline constexpr std::string_view kUnknownMimeType = "application/octet-stream";

// Goes by the extension. Only types that the browser client's own files have are known.
std::string_view GetMimeTypeForPath(std::string_view path);

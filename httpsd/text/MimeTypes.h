#pragma once

#include <string_view>

inline constexpr std::string_view kUnknownMimeType = "application/octet-stream";

// The type of a file that is served, by its extension. Few are known; others get kUnknownMimeType.
std::string_view GetMimeTypeForPath(std::string_view path);

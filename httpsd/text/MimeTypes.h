#pragma once

#include <string_view>

inline constexpr std::string_view kUnknownMimeType = "application/octet-stream";

// The extension decides. Only those of the browser client's own files are known.
std::string_view GetMimeTypeForPath(std::string_view path);

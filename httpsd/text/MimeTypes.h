#pragma once

#include <string_view>

inline constexpr std::string_view kUnknownMimeType = "application/octet-stream";

// The extension decides. Only the few that the browser client's pages need are known.
std::string_view GetMimeTypeForPath(std::string_view path);

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Times are seconds since 1970, and written in UTC.

// «Sun, 06 Nov 1994 08:49:37 GMT», in English whatever the locale.
std::string FormatHttpDate(int64_t time);
// Reads what FormatHttpDate writes, also without the weekday or with the whole name of the month,
// and the older forms «Sunday, 06-Nov-94 08:49:37 GMT» and «Sun Nov  6 08:49:37 1994». Case doesn't
// matter.
std::optional<int64_t> ParseHttpDate(std::string_view text);

// `pattern` is one of strftime.
std::string FormatUtcTime(int64_t time, const char* pattern);

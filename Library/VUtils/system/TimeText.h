#pragma once

#include "Library/VUtils/system/VTime.h"

// «Sep 29 2026». No program calls this yet.
bool VParseDateText(const char* text, int* year, int* month, int* day);

// Reads %Y %y %m %d %H %M %S at fixed lengths, such as certificates' "%y%m%d%H%M%SZ". A failure
// puts msg::TimeSyntaxError into the report.
bool VParseTime(const wchar_t* format, const wchar_t* text, VSystemTime* out,
                IReportMessageParams& error);

// Intervals of 100 ns as «01:01:01.123», hours as many digits as they need. No program calls this
// yet.
std::wstring VFormatDuration(uint64_t intervals, bool withMilliseconds);

// Dates and times for people, French where the messages or the locale are.
enum DateTimeFlags : uint32_t {
  kFormatDate = 1,
  kFormatTime = 2,
  kShortDate = 4,
  kWithoutSeconds = 0x10,  // has no effect without kShortDate
  kWithoutWeekday = 0x20,
};
// No program calls this yet.
bool VFormatDateTime(const VSystemTime& time, uint32_t flags, VUnicodeString& out);

#include "httpsd/text/HttpDate.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

#include "httpsd/text/AsciiText.h"

static constexpr const char* kWeekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
static constexpr int kFirstYear = 1900;  // of the C library's calendar

// HTTP's years have four digits, but a file's time may lie outside them.
static tm ToCalendar(int64_t time) {
  constexpr int64_t kYear1000 = -30'610'224'000, kYear10000 = 253'402'300'800;
  const time_t seconds = std::clamp(time, kYear1000, kYear10000 - 1);
  tm calendar = {};
  gmtime_r(&seconds, &calendar);
  return calendar;
}

std::string FormatHttpDate(int64_t time) {
  const tm at = ToCalendar(time);
  char text[100];
  snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d GMT", kWeekdays[at.tm_wday],
           at.tm_mday, kMonths[at.tm_mon], at.tm_year + kFirstYear, at.tm_hour, at.tm_min,
           at.tm_sec);
  return text;
}

std::optional<int64_t> ParseHttpDate(std::string_view text) {
  std::string date(Str::Cut(text, ',').after.value_or(text));
  std::ranges::replace(date, '-', ' ');
  tm at = {};
  char month[16], zone[4];
  const bool isDayFirst = sscanf(date.c_str(), "%4d %15s %5d %4d:%4d:%4d %3s", &at.tm_mday, month,
                                 &at.tm_year, &at.tm_hour, &at.tm_min, &at.tm_sec, zone) == 7 &&
                          Str::EqualsNoCase(zone, "GMT");
  const bool isMonthFirst =
      !isDayFirst && sscanf(date.c_str(), "%*3s %3s %2d %4d:%4d:%4d %5d", month, &at.tm_mday,
                            &at.tm_hour, &at.tm_min, &at.tm_sec, &at.tm_year) == 6;
  if (!isDayFirst && !isMonthFirst) return std::nullopt;
  const auto named = std::ranges::find_if(
      kMonths, [&](const char* name) { return Str::StartsWithNoCase(month, name); });
  if (named == std::end(kMonths)) return std::nullopt;
  at.tm_mon = named - kMonths;
  // A year of two digits lies between 1970 and 2069.
  if (at.tm_year > 99) {
    at.tm_year -= kFirstYear;
  } else if (at.tm_year < 70) {
    at.tm_year += 100;
  }
  return timegm(&at);
}

std::string FormatUtcTime(int64_t time, const char* pattern) {
  const tm calendar = ToCalendar(time);
  char text[256];
  return {text, strftime(text, sizeof text, pattern, &calendar)};
}

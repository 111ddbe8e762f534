/*
 * Turns text into dates and times and back. Parsing walks the format and the text side by side,
 * and each field moves the text pointer on for the next one. Formatting first builds a wcsftime
 * pattern from the flags and the preferred language, then lets the locale supply the names of
 * months and weekdays.
 */
#include "Library/VUtils/system/TimeText.h"

#include <strings.h>

#include <clocale>
#include <cstdio>
#include <cwchar>
#include <iterator>

#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/NumberText.h"

bool VParseDateText(const char* text, int* year, int* month, int* day) {
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  // Three letters and the null, which is what %3s writes at most.
  char name[4];
  // Takes «Jan 5 2024». The day and the year are written before they are checked, so they count
  // only when the answer is true.
  if (sscanf(text, "%3s %d %d", name, day, year) != 3) return false;
  for (size_t i = 0; i < std::size(kMonths); ++i) {
    if (strcasecmp(name, kMonths[i]) != 0) continue;
    *month = static_cast<int>(i) + 1;
    return *year > 1900 && *day >= 1 && *day <= 31;
  }
  return false;
}

// A number that takes exactly `width` characters; moves `text` past it.
static bool TakeNumber(const wchar_t*& text, size_t width, uint16_t* value) {
  // Copies no more than `width` characters, and stops at the end of a shorter text.
  const std::wstring digits(text, wcsnlen(text, width));
  size_t consumed;
  // With a width of 2, «7:30» is refused, while «12:30» leaves «:30». A refusal doesn't move
  // `text`.
  if (!VParseUInt16Prefix(digits.c_str(), value, &consumed) || consumed != width) return false;
  text += width;
  return true;
}

static bool TakeField(wchar_t code, const wchar_t*& text, VSystemTime* time) {
  switch (code) {
    case L'Y':
      return TakeNumber(text, 4, &time->year);
    case L'm':
      return TakeNumber(text, 2, &time->month);
    case L'd':
      return TakeNumber(text, 2, &time->day);
    case L'H':
      return TakeNumber(text, 2, &time->hour);
    case L'M':
      return TakeNumber(text, 2, &time->minute);
    case L'S':
      return TakeNumber(text, 2, &time->second);
    case L'y':
      if (!TakeNumber(text, 2, &time->year)) return false;
      // Two digits mean 1950 to 2049: 49 gives 2049, 50 gives 1950.
      time->year = static_cast<uint16_t>(time->year + (time->year < 50 ? 2000 : 1900));
      return true;
    default:
      return false;
  }
}

static bool TakeTime(const wchar_t* format, const wchar_t* text, VSystemTime* out) {
  for (; *format; ++format) {
    if (*format == L'%') {
      // A "%" at the very end passes on the null, which is no field; so the loop ends here and
      // doesn't step past the format.
      if (!TakeField(*++format, text, out)) return false;
    } else if (*text++ != *format) {
      return false;
    }
  }
  // Text left over after the format is an error, too.
  return !*text;
}

// After a failure, `out` may hold the fields that were read before it.
bool VParseTime(const wchar_t* format, const wchar_t* text, VSystemTime* out,
                IReportMessageParams& error) {
  *out = {};
  if (TakeTime(format, text, out)) return true;
  error.Reset(msg::TimeSyntaxError);
  return false;
}

// 3,725,042 milliseconds give «01:02:05», or «01:02:05.042» with them. Hours aren't turned into
// days: a hundred of them give «100:00:00».
std::wstring VFormatDuration(uint64_t intervals, bool withMilliseconds) {
  const unsigned long long milliseconds = intervals / kFileTimeMillisecond;
  const unsigned long long seconds = milliseconds / 1000;
  wchar_t text[40];
  int length = swprintf(text, std::size(text), L"%02llu:%02llu:%02llu", seconds / 3600,
                        seconds / 60 % 60, seconds % 60);
  if (withMilliseconds) {
    length += swprintf(text + length, std::size(text) - length, L".%03llu", milliseconds % 1000);
  }
  return std::wstring(text, length);
}

static bool PrefersFrench() {
  uint32_t language;
  if (VGetMessageLanguage(&language) && language == kFrenchCanada) return true;
  // With null, setlocale only asks and changes nothing.
  const char* locale = setlocale(LC_TIME, nullptr);
  return locale && strncasecmp(locale, "fr", 2) == 0;
}

static const wchar_t* DatePattern(uint32_t flags) {
  const bool french = PrefersFrench();
  // The short form has no weekday anyway, so it is looked at before kWithoutWeekday.
  if (flags & kShortDate) return french ? L"%Y-%m-%d" : L"%m/%d/%Y";
  if (flags & kWithoutWeekday) return french ? L"%e %B %Y" : L"%B %e, %Y";
  return french ? L"%A %e %B %Y" : L"%A, %B %e, %Y";
}

bool VFormatDateTime(const VSystemTime& time, uint32_t flags, VUnicodeString& out) {
  constexpr uint32_t kHoursAndMinutes = kWithoutSeconds | kShortDate;
  std::wstring pattern;
  if (flags & kFormatDate) pattern = DatePattern(flags);
  if (flags & kFormatTime) {
    if (!pattern.empty()) pattern += L' ';
    // Seconds go only when both flags are set; kWithoutSeconds alone leaves them in.
    pattern += (flags & kHoursAndMinutes) == kHoursAndMinutes ? L"%H:%M" : L"%H:%M:%S";
  }
  out.Empty();
  // Neither date nor time was asked for: an empty text is the right answer here, while below it
  // means failure.
  if (pattern.empty()) return true;

  const tm parts = VSystemTimeToTm(time);
  wchar_t text[256];
  // Answers 0 when the text doesn't fit; `out` is then empty.
  const size_t length = wcsftime(text, std::size(text), pattern.c_str(), &parts);
  out = VUnicodeString(text, length);
  return length != 0;
}

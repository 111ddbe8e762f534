#pragma once

#include <compare>
#include <cstdint>
#include <ctime>
#include <string>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VBasicString.h"

// Intervals of 100 ns since 1601-01-01 UTC: the time stamps of events, timers and files.
using VFileTime = uint64_t;

inline constexpr int64_t kFileTimeSecond = 10'000'000;
inline constexpr int64_t kFileTimeMillisecond = 10'000;
inline constexpr int64_t kFileTimeEpoch = 116'444'736'000'000'000;  // 1970-01-01

// The calendar, year to millisecond.
struct VSystemTime {
  uint16_t year = 0, month = 0, dayOfWeek = 0, day = 0;  // month from 1, Sunday is 0
  uint16_t hour = 0, minute = 0, second = 0, milliseconds = 0;

  bool operator==(const VSystemTime&) const = default;
};

// ---- The clock. Everything that asks for the time asks here. MonotonicClock.h is for delays. ----
VFileTime VGetSystemTimeAsFileTime();
VSystemTime VGetSystemTime();  // UTC
VSystemTime VGetLocalTime();   // no program calls this yet
// For tests: the clock that answers instead of the system's; null restores it.
void SetClockForTests(VFileTime (*clock)());

// ---- Conversions. ----
time_t VFileTimeToTime(VFileTime time);
VFileTime VTimeToFileTime(time_t time);
// No program calls this yet.
bool VFileTimeToSystemTime(VFileTime time, VSystemTime* out);  // UTC, milliseconds 0
bool VSystemTimeToFileTime(const VSystemTime& time, VFileTime* out);
// The C library's record, which leaves daylight-saving time for it to decide.
tm VSystemTimeToTm(const VSystemTime& time);
bool VFileTimeToLocalFileTime(VFileTime time, VFileTime* out);  // no program calls this yet
bool VLocalFileTimeToFileTime(VFileTime time, VFileTime* out);  // no program calls this yet
// 0 when `to` is the earlier one.
uint64_t VFileTimeDifference(VFileTime from, VFileTime to);
constexpr double VFileTimeToSeconds(uint64_t intervals) {
  return static_cast<double>(intervals) / kFileTimeSecond;
}

// Gives the minutes to add to local time for UTC. Answers 1 in standard time, 2 in daylight-saving
// time, 0 where the system doesn't say, -1 when the time can't be converted.
int VGetTimeZoneInformation(int32_t* biasMinutes);  // no program calls this yet

class VTimeSpan {
 public:
  explicit VTimeSpan(int64_t seconds = 0) : seconds_(seconds) {}
  VTimeSpan(int days, int hours, int minutes, int seconds)
      : seconds_(days * int64_t{86400} + hours * int64_t{3600} + minutes * int64_t{60} + seconds) {}

  int64_t GetTotalSeconds() const { return seconds_; }

  VTimeSpan& operator+=(VTimeSpan other) { return seconds_ += other.seconds_, *this; }
  VTimeSpan& operator-=(VTimeSpan other) { return seconds_ -= other.seconds_, *this; }
  friend VTimeSpan operator+(VTimeSpan a, VTimeSpan b) { return a += b; }
  friend VTimeSpan operator-(VTimeSpan a, VTimeSpan b) { return a -= b; }
  auto operator<=>(const VTimeSpan&) const = default;

 private:
  int64_t seconds_;
};

// Whole seconds since 1970-01-01 UTC.
class VTime {
 public:
  explicit VTime(time_t time = 0) : time_(time) {}
  // Local time; daylightFlag as the C library's, -1 lets it decide.
  VTime(int year, int month, int day, int hour, int minute, int second, int daylightFlag = -1);
  static VTime Now();
  static VTime FromFileTime(VFileTime time) { return VTime(VFileTimeToTime(time)); }

  time_t GetTime() const { return time_; }
  VFileTime GetFileTime() const { return VTimeToFileTime(time_); }
  bool GetLocalTm(tm* out) const;
  bool GetGmtTm(tm* out) const;
  bool GetLocalSystemTime(VSystemTime* out) const;  // 1900-01-01 when it can't be converted
  // No program calls this yet.
  int GetDayOfWeek() const;  // in local time; Sunday is 1

  // strftime patterns; a result of more than 254 bytes is empty.
  VUnicodeString Format(const wchar_t* format) const;
  VUnicodeString FormatGmt(const wchar_t* format) const;

  // Reads a text as VParseTime does, in UTC. No program calls this yet.
  bool Parse(const wchar_t* format, const wchar_t* text, IReportMessageParams& error);

  VTime& operator+=(VTimeSpan span) { return time_ += span.GetTotalSeconds(), *this; }
  VTime& operator-=(VTimeSpan span) { return time_ -= span.GetTotalSeconds(), *this; }
  friend VTime operator+(VTime a, VTimeSpan b) { return a += b; }
  friend VTime operator-(VTime a, VTimeSpan b) { return a -= b; }
  friend VTimeSpan operator-(VTime a, VTime b) { return VTimeSpan(a.time_ - b.time_); }
  auto operator<=>(const VTime&) const = default;

 private:
  time_t time_;
};

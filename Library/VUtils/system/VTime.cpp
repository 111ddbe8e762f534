#include "Library/VUtils/system/VTime.h"

#include <atomic>

#include "Library/VUtils/system/TimeText.h"
#include "Library/VUtils/text/Encoding.h"

static VFileTime SystemClock() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return VTimeToFileTime(now.tv_sec) + static_cast<VFileTime>(now.tv_nsec / 100);
}

static std::atomic<VFileTime (*)()> clockInForce = SystemClock;

VFileTime VGetSystemTimeAsFileTime() {
  return clockInForce.load(std::memory_order_relaxed)();
}

void SetClockForTests(VFileTime (*clock)()) {
  clockInForce = clock ? clock : SystemClock;
}

static VSystemTime ToSystemTime(const tm& parts) {
  VSystemTime time;
  time.year = static_cast<uint16_t>(parts.tm_year + 1900);
  time.month = static_cast<uint16_t>(parts.tm_mon + 1);
  time.dayOfWeek = static_cast<uint16_t>(parts.tm_wday);
  time.day = static_cast<uint16_t>(parts.tm_mday);
  time.hour = static_cast<uint16_t>(parts.tm_hour);
  time.minute = static_cast<uint16_t>(parts.tm_min);
  time.second = static_cast<uint16_t>(parts.tm_sec);
  return time;
}

// `read` is mktime or timegm. Their failure is -1, which is also the last second of 1969; the day
// of the week tells them apart.
static bool ReadCalendar(time_t (*read)(tm*), tm parts, time_t* out) {
  parts.tm_isdst = -1;
  parts.tm_wday = -1;
  *out = read(&parts);
  return parts.tm_wday != -1;
}

static VSystemTime Now(tm* (*toCalendar)(const time_t*, tm*)) {
  const VFileTime now = VGetSystemTimeAsFileTime();
  const time_t seconds = VFileTimeToTime(now);
  tm parts{};
  toCalendar(&seconds, &parts);
  VSystemTime time = ToSystemTime(parts);
  time.milliseconds =
      static_cast<uint16_t>((now - VTimeToFileTime(seconds)) / kFileTimeMillisecond);
  return time;
}

VSystemTime VGetSystemTime() {
  return Now(gmtime_r);
}
VSystemTime VGetLocalTime() {
  return Now(localtime_r);
}

time_t VFileTimeToTime(VFileTime time) {
  const auto sinceEpoch = static_cast<int64_t>(time - kFileTimeEpoch);
  // Rounded down, also before 1970.
  return sinceEpoch / kFileTimeSecond - (sinceEpoch % kFileTimeSecond < 0);
}

VFileTime VTimeToFileTime(time_t time) {
  return static_cast<VFileTime>(time) * kFileTimeSecond + kFileTimeEpoch;
}

bool VFileTimeToSystemTime(VFileTime time, VSystemTime* out) {
  tm parts;
  if (!VTime::FromFileTime(time).GetGmtTm(&parts)) return false;
  *out = ToSystemTime(parts);
  return true;
}

tm VSystemTimeToTm(const VSystemTime& time) {
  tm parts{};
  parts.tm_year = time.year - 1900;
  parts.tm_mon = time.month - 1;
  parts.tm_wday = time.dayOfWeek;
  parts.tm_mday = time.day;
  parts.tm_hour = time.hour;
  parts.tm_min = time.minute;
  parts.tm_sec = time.second;
  parts.tm_isdst = -1;
  return parts;
}

bool VSystemTimeToFileTime(const VSystemTime& time, VFileTime* out) {
  time_t seconds;
  if (!ReadCalendar(timegm, VSystemTimeToTm(time), &seconds)) return false;
  *out = VTimeToFileTime(seconds);
  return true;
}

bool VFileTimeToLocalFileTime(VFileTime time, VFileTime* out) {
  tm parts;
  time_t local;
  if (!VTime::FromFileTime(time).GetLocalTm(&parts)) return false;
  if (!ReadCalendar(timegm, parts, &local)) return false;
  *out = VTimeToFileTime(local);
  return true;
}

bool VLocalFileTimeToFileTime(VFileTime time, VFileTime* out) {
  tm parts;
  time_t utc;
  if (!VTime::FromFileTime(time).GetGmtTm(&parts)) return false;
  if (!ReadCalendar(mktime, parts, &utc)) return false;
  *out = VTimeToFileTime(utc);
  return true;
}

uint64_t VFileTimeDifference(VFileTime from, VFileTime to) {
  return to > from ? to - from : 0;
}

int VGetTimeZoneInformation(int32_t* biasMinutes) {
  *biasMinutes = 0;
  tm local;
  if (!VTime::Now().GetLocalTm(&local)) return -1;
  *biasMinutes = static_cast<int32_t>(-local.tm_gmtoff / 60);
  return local.tm_isdst < 0 ? 0 : local.tm_isdst ? 2 : 1;
}

VTime::VTime(int year, int month, int day, int hour, int minute, int second, int daylightFlag) {
  tm parts{};
  parts.tm_year = year - 1900;
  parts.tm_mon = month - 1;
  parts.tm_mday = day;
  parts.tm_hour = hour;
  parts.tm_min = minute;
  parts.tm_sec = second;
  parts.tm_isdst = daylightFlag;
  time_ = mktime(&parts);
}

VTime VTime::Now() {
  return FromFileTime(VGetSystemTimeAsFileTime());
}

bool VTime::GetLocalTm(tm* out) const {
  return localtime_r(&time_, out) != nullptr;
}
bool VTime::GetGmtTm(tm* out) const {
  return gmtime_r(&time_, out) != nullptr;
}

bool VTime::GetLocalSystemTime(VSystemTime* out) const {
  tm parts;
  const bool converted = GetLocalTm(&parts);
  *out = converted ? ToSystemTime(parts) : VSystemTime{.year = 1900, .month = 1, .day = 1};
  return converted;
}

int VTime::GetDayOfWeek() const {
  VSystemTime parts;
  GetLocalSystemTime(&parts);
  return parts.dayOfWeek + 1;
}

static VUnicodeString FormatParts(const wchar_t* format, const tm& parts) {
  char text[255];
  const size_t length = strftime(text, sizeof text, VUnicodeToLocale(format).c_str(), &parts);
  return VUnicodeString(text, length);
}

VUnicodeString VTime::Format(const wchar_t* format) const {
  tm parts;
  return GetLocalTm(&parts) ? FormatParts(format, parts) : VUnicodeString();
}

VUnicodeString VTime::FormatGmt(const wchar_t* format) const {
  tm parts;
  return GetGmtTm(&parts) ? FormatParts(format, parts) : VUnicodeString();
}

bool VTime::Parse(const wchar_t* format, const wchar_t* text, IReportMessageParams& error) {
  VSystemTime parts;
  VFileTime time;
  if (!VParseTime(format, text, &parts, error) || !VSystemTimeToFileTime(parts, &time))
    return false;
  time_ = VFileTimeToTime(time);
  return true;
}

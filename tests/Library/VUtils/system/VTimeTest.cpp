/*
 * Converts, formats and parses times under a fixture that fixes both the time zone and the current
 * time, so that results can be written out in full. File times count intervals of 100 ns from
 * 1601; system times are calendar fields with the weekday third, counted from Sunday as 0, and
 * conversions between them go by UTC. The last test changes the program's message languages for a
 * while and puts them back.
 */
#include "Library/VUtils/system/VTime.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/system/TimeText.h"
#include "tests/support/TestClock.h"

// In a zone one hour east of Greenwich, two in summer.
class TimeTest : public testing::Test {
 protected:
  // The sign in TZ is reversed, so CET-1 is ahead of UTC; summer time runs from the last Sunday in
  // March to the last in October. tzset makes the C library read it.
  TimeTest() {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }
  ~TimeTest() override {
    unsetenv("TZ");
    tzset();
  }

  // 2026-07-01 12:30:15.250 UTC
  static inline const VFileTime kNow = VTimeToFileTime(1782909015) + 250 * kFileTimeMillisecond;
  const TestClock clock_{kNow};
};

TEST_F(TimeTest, ConvertsBetweenTheCalendarAndBothCounts) {
  struct {
    int64_t intervals;  // since 1970
    time_t seconds;
    VSystemTime calendar;
  } cases[] = {
      {0, 0, {1970, 1, 4, 1, 0, 0, 0, 0}},
      {10'000'000, 1, {1970, 1, 4, 1, 0, 0, 1, 0}},
      {-1, -1, {1969, 12, 3, 31, 23, 59, 59, 0}},
      {-10'000'000, -1, {1969, 12, 3, 31, 23, 59, 59, 0}},
      {-kFileTimeEpoch, -11644473600, {1601, 1, 1, 1, 0, 0, 0, 0}},
      {253402300799 * kFileTimeSecond, 253402300799, {9999, 12, 5, 31, 23, 59, 59, 0}},
  };
  for (const auto& [intervals, seconds, calendar] : cases) {
    SCOPED_TRACE(seconds);
    const VFileTime time = static_cast<VFileTime>(kFileTimeEpoch + intervals);
    VSystemTime parts;
    VFileTime back;
    // Seconds are rounded down, so the interval -1 belongs to second -1 and not to 0.
    EXPECT_EQ(VFileTimeToTime(time), seconds);
    ASSERT_TRUE(VFileTimeToSystemTime(time, &parts));
    EXPECT_EQ(parts, calendar);
    ASSERT_TRUE(VSystemTimeToFileTime(calendar, &back));
    // The calendar fields hold whole seconds here, so -1 comes back as -10,000,000.
    EXPECT_EQ(back, VTimeToFileTime(seconds));
  }
}

TEST_F(TimeTest, KnowsTheLocalTime) {
  EXPECT_EQ(VGetSystemTime(), (VSystemTime{2026, 7, 3, 1, 12, 30, 15, 250}));
  EXPECT_EQ(VGetLocalTime(), (VSystemTime{2026, 7, 3, 1, 14, 30, 15, 250}));
  EXPECT_EQ(VTime::Now().Format(L"%Y-%m-%d %H:%M:%S"), L"2026-07-01 14:30:15");
  EXPECT_EQ(VTime::Now().FormatGmt(L"%H"), L"12");
  EXPECT_EQ(VTime(2026, 1, 1, 12, 0, 0).FormatGmt(L"%d %H"), L"01 11");
  // Counts Sunday as 1, unlike the weekday in VSystemTime, where Wednesday is 3.
  EXPECT_EQ(VTime(2026, 7, 5, 0, 0, 0).GetDayOfWeek(), 1);
  EXPECT_TRUE(VTime::Now().Format(std::wstring(255, L'x').c_str()).IsEmpty());

  VFileTime local, utc;
  ASSERT_TRUE(VFileTimeToLocalFileTime(VTimeToFileTime(1782909015), &local));
  EXPECT_EQ(VFileTimeToTime(local), 1782909015 + 7200);
  ASSERT_TRUE(VLocalFileTimeToFileTime(local, &utc));
  EXPECT_EQ(VFileTimeToTime(utc), 1782909015);

  int32_t bias;
  EXPECT_EQ(VGetTimeZoneInformation(&bias), 2);
  // Minutes to add to local time to get UTC; the 2 above means daylight time.
  EXPECT_EQ(bias, -120);

  EXPECT_EQ(VGetElapsedSince(kNow - 7), 7u);
  // A start in the future gives 0 and does not wrap round.
  EXPECT_EQ(VGetElapsedSince(kNow + 7), 0u);
}

TEST_F(TimeTest, ParsesFixedFormats) {
  constexpr const wchar_t* kUtcTime = L"%y%m%d%H%M%SZ";
  // Two-digit years below 50 belong to 20xx and the others to 19xx. Nothing may be left over at
  // the end, and a sign is no digit: 49-1 is refused.
  struct {
    const wchar_t* format;
    const wchar_t* text;
    const wchar_t* result;  // null when it is refused
  } cases[] = {
      {kUtcTime, L"491231235959Z", L"2049-12-31 23:59:59"},
      {kUtcTime, L"500101000000Z", L"1950-01-01 00:00:00"},
      {L"%Y%m%d%H%M%SZ", L"19691231235959Z", L"1969-12-31 23:59:59"},
      {kUtcTime, L"491231235959", nullptr},
      {kUtcTime, L"49123123595Z", nullptr},
      {kUtcTime, L"491231235959Z ", nullptr},
      {kUtcTime, L"49-131235959Z", nullptr},
      {L"%Q", L"1", nullptr},
      {L"%", L"%", nullptr},
  };
  for (const auto& [format, text, result] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::wstring(text)));
    VReportMessageParams error;
    VTime time;
    EXPECT_EQ(time.Parse(format, text, error), result != nullptr);
    EXPECT_EQ(error.GetMessageId(), result ? 0 : msg::TimeSyntaxError);
    if (!result) continue;
    EXPECT_EQ(time.FormatGmt(L"%Y-%m-%d %H:%M:%S"), result);
  }

  // A month is three letters in either case; September in full, a day outside 1 to 31, and the
  // year 1900 are refused.
  for (const char* text :
       {"Foo 1 2026", "Sep 0 2026", "Sep 32 2026", "Sep 1 1900", "September 1 2026", "Sep 1"}) {
    int year, month, day;
    EXPECT_FALSE(VParseDateText(text, &year, &month, &day)) << text;
  }
  int year, month, day;
  ASSERT_TRUE(VParseDateText("sep 29 2026", &year, &month, &day));
  EXPECT_EQ(year * 10000 + month * 100 + day, 20260929);
}

TEST_F(TimeTest, WritesTimesForPeople) {
  // 36,611,230,000 intervals / 10,000,000 = 3661.123 s, or 1 h, 1 min and 1.123 s.
  EXPECT_EQ(VFormatDuration(36'611'230'000, true), L"01:01:01.123");
  EXPECT_EQ(VFormatDuration(0, false), L"00:00:00");
  // Hours go on past 24, here 3,600,000 s / 3600 = 1000.
  EXPECT_EQ(VFormatDuration(3'600'000 * kFileTimeSecond, false), L"1000:00:00");

  const VSystemTime time{2024, 3, 2, 5, 14, 7, 9, 0};
  struct {
    uint32_t flags;
    const wchar_t* english;
    const wchar_t* french;  // the names are those of the C library's locale
  } cases[] = {
      {kFormatDate | kShortDate, L"03/05/2024", L"2024-03-05"},
      {kFormatDate | kWithoutWeekday, L"March  5, 2024", L" 5 March 2024"},
      {kFormatTime | kShortDate | kWithoutSeconds, L"14:07", L"14:07"},
      {kFormatDate | kFormatTime, L"Tuesday, March  5, 2024 14:07:09",
       L"Tuesday  5 March 2024 14:07:09"},
      {0, L"", L""},
  };
  MessageModule& module = ProgramMessages();
  // The module is shared by the whole program, so it is copied here and restored at the end.
  const MessageModule before = module;
  module.languages = {{kEnglishUnitedStates, {}}, {kFrenchCanada, {}}};
  for (const auto& [flags, english, french] : cases) {
    VUnicodeString text;
    module.currentLanguage = kEnglishUnitedStates;
    EXPECT_TRUE(VFormatDateTime(time, flags, text));
    EXPECT_EQ(text, english);
    module.currentLanguage = kFrenchCanada;
    EXPECT_TRUE(VFormatDateTime(time, flags, text));
    EXPECT_EQ(text, french);
  }
  module = before;
}

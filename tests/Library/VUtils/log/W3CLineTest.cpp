/*
 * Pins the exact text of a W3C log line, from the column order to the escaping of awkward
 * characters. A test fills an event, gives a recording destination the label of its topic, and
 * compares the whole formatted line with the expected one. The header is checked against the same
 * line, so that the two can't drift apart.
 */
#include "Library/VUtils/log/W3CLine.h"

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"
#include "tests/Library/VUtils/log/LogFixture.h"

TEST(W3CLine, EmptyRecord) {
  RecordingDestination destination;
  destination.AddTopic(topic::kInformation, L"info");
  const std::wstring record = VLocaleToUnicode(PlainRecord("- info", ""));
  EXPECT_EQ(FormatW3CLine(destination, VLogEvent(), false), record);
  VLogEvent event;
  event.SetTime(kFileTimeEpoch);
  const std::wstring line = FormatW3CLine(destination, event, true);
  EXPECT_EQ(line, L"- - " + record);

  // Columns are separated by one space, so equal counts of spaces mean equal numbers of columns.
  const std::wstring header = FormatW3CHeader();
  const std::wstring names = header.substr(header.find(L"date time"));
  EXPECT_EQ(std::ranges::count(names, L' '), std::ranges::count(line, L' '));
}

TEST(W3CLine, FullRecord) {
  const TestClock clock(VTime(2024, 1, 31, 9, 5, 7));
  RecordingDestination destination(L"Tervox SSH2");
  destination.AddTopic(topic::kConnection, L"conn  ");

  VLogEvent event(topic::kConnection);
  event.SetSessionId(123456);
  event.SetClientAddress(CreateInternetAddressFromText("192.0.2.7", 50022).Get());
  event.SetServerAddress(CreateInternetAddressFromText("2001:db8::1", 22).Get());
  event.SetUserName(L"a b");
  event.SetMethod(L"put");
  event.SetUriStem(L"/100%/\"\x4E2D\xE9\".txt");
  event.SetStatus(-1);
  event.SetBytesReceived(UINT64_MAX);
  event.SetBytesSent(1);
  // The inner line feed comes out as %0A, so the text after it can't pass for a second record.
  event.SetMessageText(L" 100% \"done\"\n2024-01-31 forged\r\n");
  EXPECT_EQ(FormatW3CLine(destination, event, true),
            L"2024-01-31 09:05:07 Tervox%20SSH2 conn 123456 192.0.2.7 50022 a%20b put"
            L" /100%25/%22%4E2D%E9%22.txt 4294967295 18446744073709551615 1 - 2001:db8::1 22"
            L" \"100%25 %22done%22%0A2024-01-31 forged\"\n");
}

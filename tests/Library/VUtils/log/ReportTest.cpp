/*
 * Checks how the process's router spreads reports and events over its destinations, and how a text
 * destination finds the session number for a W3C record. The first test records what two
 * destinations hear while they are added and removed. The second sends texts with different
 * beginnings through one destination and compares the whole line.
 */
#include "Library/VUtils/log/Report.h"

#include "Library/VUtils/log/VTextDestination.h"
#include "tests/Library/VUtils/log/LogFixture.h"

using Texts = std::vector<std::string>;

TEST(Report, ReachesEveryDestinationInOrder) {
  CarryMessages({kLogMessages});
  RecordingDestination a, b;
  VReportMessageRouter& router = GetReportRouter();
  router.AddDestination(&a);
  router.AddDestination(&b);
  // Adding a destination again is no error: it gets a second place, the result is the new count,
  // and it then hears each report twice.
  EXPECT_EQ(router.AddDestination(&a), 3u);
  EXPECT_EQ(router.GetDestination(1), &b);
  EXPECT_EQ(router.GetDestination(-1), nullptr);
  EXPECT_EQ(router.GetDestination(3), nullptr);

  Report(topic::kWarning, msg::LogPathTooLong, L"/x");
  VReportMessageParams message(msg::LogPathTooLong);
  message.AddInsert("/y");
  ReportMessage(topic::kError, message);
  // The topic given to ReportMessage must not stay in the caller's message.
  EXPECT_EQ(message.GetTopic(), kNoTopic);
  // Takes out both places of the destination, so "connected" reaches the other one alone.
  router.RemoveDestination(&a);
  PostLogEvent(Event(topic::kConnection, L"connected"));
  router.RemoveAllDestinations();
  PostLogEvent(Event(topic::kConnection, L"unheard"));

  const std::string x = "1 Log file path '/x' too long.\n", y = "0 Log file path '/y' too long.\n";
  EXPECT_EQ(a.texts, (Texts{x, x, y, y}));
  EXPECT_EQ(b.texts, (Texts{x, y, "100 connected"}));
}

// Reports that become records of the W3C log carry the number of their session.
TEST(Report, SessionNumber) {
  struct Destination : VTextDestination {
    void WriteText(int32_t, const std::wstring& text) override { line = text; }
    std::wstring line;
  } destination;
  destination.SetW3CFormat(true);
  destination.AddTopic(topic::kError, L"err");

  static constexpr MessageText kAnyText[] = {{0x61FF0001, L"%1\n"}};
  CarryMessages({kAnyText});
  const struct {
    const wchar_t* text;
    const wchar_t* session;
  } cases[] = {
      {L"00042: x", L"42"}, {L"123456: x", L"123456"}, {L"0042: x", L"-"},
      {L"Error: x", L"-"},  {L"00042 x:", L"-"},
  };
  for (const auto& [text, session] : cases) {
    VReportMessageParams message(0x61FF0001);
    message.SetTopic(topic::kError);
    destination.ReportMessage(message.With(text));
    EXPECT_EQ(destination.line,
              std::wstring(L"- err ") + session + L" - - - - - 0 0 0 0 - - \"" + text + L"\"\n");
  }
}

#include "Library/VUtils/log/W3CLine.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "tests/Library/VUtils/log/LogFixture.h"

TEST(W3CLine, Fields) {
  const TestClock clock(VTime(2024, 1, 31, 9, 5, 7));
  RecordingDestination unnamed;
  unnamed.AddTopic(topic::kInformation, L"info");
  EXPECT_EQ(FormatW3CLine(unnamed, VLogEvent(), false),
            L"- info - - - - - - 0 0 0 0 - - \"\"\n");

  struct NamedDestination : RecordingDestination {
    NamedDestination() { static_cast<VReportMessageDestination&>(*this) = Base(L"Tervox SSH2"); }
    struct Base : RecordingDestination {
      explicit Base(const wchar_t*) {}
    };
  };
}

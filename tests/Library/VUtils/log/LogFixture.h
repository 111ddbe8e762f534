/*
 * Gives the log tests a destination that keeps its texts in memory, short ways to build events and
 * expected records, and a fixture with a temporary folder. The fixture passes that destination as
 * the fallback of the one under test, so its texts show what was reported. Texts are stored as the
 * topic's number, a space and the text.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/log/VReportMessageDestination.h"
#include "Library/VUtils/text/Encoding.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

// Writes down the texts that it hears of, with their topics.
class RecordingDestination : public VReportMessageDestination {
 public:
  using VReportMessageDestination::VReportMessageDestination;

  void ReportMessage(const IReportMessageParams& message) override {
    Add(message.GetTopic(), message.GetText());
  }
  void LogEvent(const VLogEvent& event) override { Add(event.GetTopic(), event.GetText()); }

  std::vector<std::string> texts;

 private:
  void Add(int32_t topic, const std::wstring& text) {
    texts.push_back(std::to_string(topic) + " " + VWideToLocale(text));
  }
};

inline VLogEvent Event(int32_t topic, const wchar_t* text) {
  VLogEvent event(topic);
  event.SetMessageText(text);
  return event;
}

// A record of W3C's format without any field but these.
inline std::string PlainRecord(const std::string& topic, const std::string& text) {
  // After the topic come six empty fields from x-session to uri-stem, four numbers that are 0 when
  // unset, and two empty fields for the server's address and port.
  return topic + " - - - - - - 0 0 0 0 - - \"" + text + "\"\n";
}

class LogTest : public testing::Test {
 protected:
  // The texts of the log messages must be loaded before a report can be turned into text.
  static void SetUpTestSuite() { CarryMessages({kLogMessages}); }

  const TemporaryFolder folder_;
  const VUnknownPointer<RecordingDestination> fallback_ = MakeObject<RecordingDestination>();
};

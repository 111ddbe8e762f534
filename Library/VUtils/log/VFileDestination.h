#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// Plain log files: time, topic and text with commas between them. Daily files leave out the date.
class VFileDestination : public LogFileDestination {
 public:
  VFileDestination(VReportMessageDestination* fallback, ILogFileDestinationSink* owner,
                   const wchar_t* prefix = L"")
      : LogFileDestination(fallback, L"", owner, prefix) {}

  void ReportMessage(const IReportMessageParams& message) override;
  void LogEvent(const VLogEvent& event) override;

 private:
  void WriteText(int32_t topic, std::wstring_view text);
};

#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// Log files in the W3C extended format. The source in every line is `name`, the program's title.
class VW3CFileDestination : public LogFileDestination {
 public:
  VW3CFileDestination(VReportMessageDestination* fallback, const wchar_t* name,
                      ILogFileDestinationSink* owner, const wchar_t* prefix = L"")
      : LogFileDestination(fallback, name, owner, prefix) {}

  void ReportMessage(const IReportMessageParams& message) override;
  void LogEvent(const VLogEvent& event) override;

 private:
  std::wstring GetHeader() const override;
};

#pragma once

#include "server/interfaces/RunAs.h"

// A log file destination that the user's file size limit doesn't stop, even for lines that are
// logged inside RunAsUser.
template <class File>
class DaemonLogFile : public File {
 public:
  using File::File;

  void ReportMessage(const IReportMessageParams& message) override {
    RunWithOwnFileSizeLimit([&] { File::ReportMessage(message); });
  }
  void LogEvent(const VLogEvent& event) override {
    RunWithOwnFileSizeLimit([&] { File::LogEvent(event); });
  }
};

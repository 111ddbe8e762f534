#pragma once

#include "Library/VUtils/log/VTextDestination.h"

// Writes to the process's own outputs: all to standard error, unless told otherwise.
class VConsoleDestination : public VTextDestination {
 public:
  void SetOutputStdout() { output_ = Output::Stdout; }  // no program calls this yet
  // Information to standard output, the rest to standard error. No program calls this yet.
  void SetOutputInfoToStdout() { output_ = Output::InfoToStdout; }
  // Shows records as log files have them. Otherwise all lines stay as they are, for texts such as a
  // usage.
  void SetShowsLog() { isLog_ = true; }
  // Whatever topics the configuration adds.
  void SetShowsOnlyErrors() { showsOnlyErrors_ = true; }

 private:
  enum class Output { Stderr, Stdout, InfoToStdout };

  void WriteText(int32_t topic, const std::wstring& text) override;
  std::wstring GetReportText(const IReportMessageParams& message) const override;

  Output output_ = Output::Stderr;
  bool isLog_ = false;
  bool showsOnlyErrors_ = false;
};

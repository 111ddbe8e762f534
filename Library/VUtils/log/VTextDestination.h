#pragma once

#include "Library/VUtils/log/VReportMessageDestination.h"

// A destination that takes the texts themselves, or W3C lines without date and time when asked to.
class VTextDestination : public VReportMessageDestination {
 public:
  using VReportMessageDestination::VReportMessageDestination;

  void SetW3CFormat(bool on) { w3cFormat_ = on; }  // no program calls this yet
  void ReportMessage(const IReportMessageParams& message) override;
  void LogEvent(const VLogEvent& event) override;

 protected:
  virtual void WriteText(int32_t topic, const std::wstring& text) = 0;
  // The text that ReportMessage gives to WriteText.
  virtual std::wstring GetReportText(const IReportMessageParams& message) const;

 private:
  bool w3cFormat_ = false;
};

#pragma once

#include <functional>

#include "Library/VUtils/log/VReportMessageDestination.h"

// Counts what a connection writes to the log while nobody is logged in. Its records are short, but
// whoever causes them again and again would fill the disk. It writes nothing itself.
class StrangerLogLimit final : public VReportMessageDestination {
 public:
  // `onReached` is called once, in the middle of whatever logs.
  StrangerLogLimit(std::function<bool()> isLoggedIn, std::function<void()> onReached);
  ~StrangerLogLimit() override;

  void ReportMessage(const IReportMessageParams& message) override { ReportAsLogEvent(message); }
  void LogEvent(const VLogEvent& event) override;

 private:
  const std::function<bool()> isLoggedIn_;
  std::function<void()> onReached_;
  size_t size_ = 0;
};

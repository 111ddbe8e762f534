#include "server/session/StrangerLogLimit.h"

#include <utility>

#include "Library/VUtils/log/Report.h"

// A log-in that tries ten keys takes 4,000, and ten times as many with all traces.
static constexpr size_t kMostText = 250'000;
static constexpr size_t kOtherColumns = 100;  // of a record

StrangerLogLimit::StrangerLogLimit(std::function<bool()> isLoggedIn,
                                   std::function<void()> onReached)
    : isLoggedIn_(std::move(isLoggedIn)), onReached_(std::move(onReached)) {
  GetReportRouter().AddDestination(this);
}

StrangerLogLimit::~StrangerLogLimit() {
  GetReportRouter().RemoveDestination(this);
}

void StrangerLogLimit::LogEvent(const VLogEvent& event) {
  if (!onReached_ || !GetReportRouter().HasTopic(event.GetTopic())) return;
  if (isLoggedIn_()) {
    size_ = 0;
    return;
  }
  size_ += kOtherColumns + event.GetText().size();
  if (size_ >= kMostText) std::exchange(onReached_, {})();
}

#pragma once

#include <vector>

#include "Library/VUtils/log/VReportMessageDestination.h"

// Passes every report and record to all destinations, in the order of their registration, on the
// reporting thread. It takes no lock and no reference: owners register destinations before anything
// reports, and remove them before they go.
class VReportMessageRouter {
 public:
  size_t AddDestination(VReportMessageDestination* destination);   // answers how many there are now
  void RemoveDestination(VReportMessageDestination* destination);  // every entry of it
  VReportMessageDestination* GetDestination(int index) const;      // null outside the list
  size_t GetDestinationCount() const { return destinations_.size(); }
  void RemoveAllDestinations() { destinations_.clear(); }

  bool HasTopic(int32_t topic) const;  // whether any destination writes it
  void ReportMessage(const IReportMessageParams& message);
  void LogEvent(const VLogEvent& event);
  void ResetAfterFork();

 private:
  std::vector<VReportMessageDestination*> destinations_;
};

/*
 * Keeps the list of destinations and hands each report or event to them one after the other.
 * Topics aren't checked on the way: HasTopic only answers a caller's question.
 */
#include "Library/VUtils/log/VReportMessageRouter.h"

#include <algorithm>

// The pointer must not be null, since the loops below call it unchecked. Added twice, a
// destination gets everything twice.
size_t VReportMessageRouter::AddDestination(VReportMessageDestination* destination) {
  destinations_.push_back(destination);
  return destinations_.size();
}

void VReportMessageRouter::RemoveDestination(VReportMessageDestination* destination) {
  std::erase(destinations_, destination);
}

VReportMessageDestination* VReportMessageRouter::GetDestination(int index) const {
  if (index < 0 || static_cast<size_t>(index) >= destinations_.size()) return nullptr;
  return destinations_[static_cast<size_t>(index)];
}

bool VReportMessageRouter::HasTopic(int32_t topic) const {
  return std::ranges::any_of(destinations_, [topic](const VReportMessageDestination* destination) {
    return destination->HasTopic(topic);
  });
}

// By index, since a destination may itself report something, and the list change meanwhile.

void VReportMessageRouter::ReportMessage(const IReportMessageParams& message) {
  // The size is read on each pass, so a destination added during the report gets it too, and the
  // loop stops in time if the list has shrunk.
  for (size_t i = 0; i < destinations_.size(); ++i) destinations_[i]->ReportMessage(message);
}

void VReportMessageRouter::LogEvent(const VLogEvent& event) {
  for (size_t i = 0; i < destinations_.size(); ++i) destinations_[i]->LogEvent(event);
}

void VReportMessageRouter::ResetAfterFork() {
  // Unlike the loops above, this one uses iterators, so no ResetAfterFork may add or remove
  // destinations.
  for (VReportMessageDestination* destination : destinations_) destination->ResetAfterFork();
}

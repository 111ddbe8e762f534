#pragma once

#include <array>
#include <vector>

#include "config/triggers/TriggerActionInfo.h"
#include "config/triggers/TriggerCondition.h"
#include "config/triggers/TriggerEvent.h"

// One configured trigger.
struct TriggerInfo {
  bool enabled = false;
  VUnicodeString comment;
  std::vector<TriggerActionInfo> actions;    // in the order they start
  bool firesForAll = true;                   // has no effect yet
  std::vector<TriggerCondition> conditions;  // have no effect yet

  bool operator==(const TriggerInfo&) const = default;
};

using TriggerGroup = std::vector<TriggerInfo>;

// The configured triggers of each event, in the order they run.
class TriggerGroupMap {
 public:
  TriggerGroup& operator[](TriggerEvent event) { return groups_.at(static_cast<size_t>(event)); }
  const TriggerGroup& operator[](TriggerEvent event) const {
    return groups_.at(static_cast<size_t>(event));
  }

  // Makes the command the event's only trigger. With an empty command the event has none. Answers
  // whether it has one now.
  bool SetCommand(TriggerEvent event, const VUnicodeString& command);

  // What runs when the event happens: copies, so that a reload doesn't change a running trigger.
  TriggerGroup GetEnabled(TriggerEvent event) const;

  bool operator==(const TriggerGroupMap&) const = default;

 private:
  std::array<TriggerGroup, kTriggerEventCount> groups_;
};

#include "config/triggers/TriggerGroupMap.h"

#include <algorithm>
#include <iterator>

bool TriggerGroupMap::SetCommand(TriggerEvent event, const VUnicodeString& command) {
  TriggerGroup& group = (*this)[event];
  group.clear();
  if (command.IsEmpty()) return false;
  TriggerInfo& trigger = group.emplace_back();
  trigger.enabled = true;
  trigger.actions.push_back({ActionInfoCommand{command}});
  return true;
}

TriggerGroup TriggerGroupMap::GetEnabled(TriggerEvent event) const {
  const TriggerGroup& group = (*this)[event];
  TriggerGroup enabled;
  std::copy_if(group.begin(), group.end(), std::back_inserter(enabled),
               [](const TriggerInfo& trigger) { return trigger.enabled; });
  return enabled;
}

/*
 * Keeps one time per banned address, the latest; each function holds the lock throughout, so
 * threads can share the object.
 */
#include "server/filters/TemporaryBans.h"

#include <algorithm>

void TemporaryBans::Add(const VString& address, time_t time) {
  const std::lock_guard lock(lock_);
  time_t& latest = bans_.try_emplace(address, time).first->second;
  // Times may arrive out of order: after 200, adding 100 leaves 200.
  latest = std::max(latest, time);
}

bool TemporaryBans::Contains(const VString& address) const {
  const std::lock_guard lock(lock_);
  return bans_.contains(address);
}

std::vector<VString> TemporaryBans::RemoveUntil(time_t time) {
  const std::lock_guard lock(lock_);
  std::vector<VString> removed;
  std::erase_if(bans_, [&](const auto& ban) {
    // A ban from exactly `time` is removed too.
    if (ban.second > time) return false;
    removed.push_back(ban.first);
    return true;
  });
  return removed;
}

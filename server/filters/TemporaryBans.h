/*
 * Holds bans in memory only. None lapses by itself: Contains compares no times, so an address
 * stays banned until RemoveUntil.
 */
#pragma once

#include <map>
#include <mutex>

#include "server/filters/ITemporaryBans.h"

// The bans of a single process.
class TemporaryBans final : public ITemporaryBans {
 public:
  void Add(const VString& address, time_t time) override;
  bool Contains(const VString& address) const override;
  std::vector<VString> RemoveUntil(time_t time) override;

 private:
  mutable std::mutex lock_;
  std::map<VString, time_t> bans_;
};

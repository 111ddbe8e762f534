#pragma once

#include <map>

#include "config/filters/ITemporaryBans.h"

// The bans of this process alone.
class FakeTemporaryBans final : public ITemporaryBans {
 public:
  void Add(const VString& address, time_t time) override { bans_[address] = time; }
  bool Contains(const VString& address) const override { return bans_.contains(address); }
  std::vector<VString> RemoveUntil(time_t time) override {
    std::vector<VString> removed;
    std::erase_if(bans_, [&](const auto& ban) {
      if (ban.second <= time) removed.push_back(ban.first);
      return ban.second <= time;
    });
    return removed;
  }

 private:
  std::map<VString, time_t> bans_;
};

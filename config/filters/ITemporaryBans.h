#pragma once

#include <ctime>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// Client addresses that are refused for a time, as text without port. Sessions add them and later
// sessions look for them, so a server keeps them in memory that all its processes share.
class ITemporaryBans {
 public:
  virtual ~ITemporaryBans() = default;

  // An address has one entry, with its latest time.
  virtual void Add(const VString& address, time_t time) = 0;
  virtual bool Contains(const VString& address) const = 0;
  // Removes the bans of `time` and before, and answers their addresses.
  virtual std::vector<VString> RemoveUntil(time_t time) = 0;
};

#pragma once

#include <ctime>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// IPv4 addresses and IPv6 networks of clients that are refused for a time, as text without port.
// Sessions add them and later sessions look for them, so a server keeps them in memory that all its
// processes share. Times are in monotonic seconds.
class ITemporaryBans {
 public:
  virtual ~ITemporaryBans() = default;

  // An address that is banned again has only its latest time.
  virtual void Add(const VString& address, time_t bannedAt) = 0;
  virtual bool Contains(const VString& address) const = 0;
  // Removes the bans that began at `bannedAt` or before, and answers their addresses.
  virtual std::vector<VString> RemoveUntil(time_t bannedAt) = 0;
};

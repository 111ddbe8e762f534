#pragma once

#include <sys/types.h>

#include <optional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "config/filters/ITemporaryBans.h"

// What the processes of a daemon must know of each other's clients, in memory that they share. It
// is made before the first fork. There are three tables:
//
// - Failed log-ins by client address, as an attacker may open a connection for each guess.
// - Connections by user, for "Connection Limit" and "Maximum Connections Per User".
// - Addresses that are banned for a time. One session bans an address, and all others refuse it.
//
// For clients with IPv6, callers give the /64 network as the address. Names and addresses are
// compared without regard to case. If the memory can't be locked, nothing is counted and nobody is
// refused.
class LoginTables final : public ITemporaryBans {
 public:
  static constexpr size_t kHostEntries = 16'384;
  static constexpr size_t kConnectionEntries = 5000;

  bool Create(IReportMessageParams& error);

  // Returns how many log-ins from the address have failed, this one included. `window` seconds
  // after the first failure, the count begins anew. If the table is full, the oldest entry is
  // replaced.
  uint64_t CountAuthenticationFailure(const VString& address, const VUnicodeString& user,
                                      uint32_t window);
  // Forgets the failures of `user`, or of all users. A log-in forgets only its own user's: an
  // attacker with an account could otherwise log in to it between guesses at the passwords of
  // others, and would never be banned.
  void ForgetFailures(const VString& address, const std::optional<VUnicodeString>& user = {});

  // Notes that process `pid` serves the user. False if the user has `limit` connections already. A
  // process counts once.
  bool AddUserConnection(const VUnicodeString& user, pid_t pid, uint64_t limit);
  // Called by the session, and by the master once the session's process has ended. False if the
  // table doesn't have the process.
  bool RemoveUserConnection(pid_t pid);
  uint64_t GetUserConnectionCount(const VUnicodeString& user) const;

  // ITemporaryBans
  void Add(const VString& address, time_t bannedAt) override;
  bool Contains(const VString& address) const override;
  std::vector<VString> RemoveUntil(time_t bannedAt) override;

 private:
  struct Data;

  uint64_t CountConnections(const VUnicodeString& user) const;  // with the lock held

  mutable VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};

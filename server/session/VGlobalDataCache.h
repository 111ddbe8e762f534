#pragma once

#include <sys/types.h>

#include <optional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "config/filters/ITemporaryBans.h"

// What all processes of a daemon count together: failed log-ins by client address, connections by
// user, and the addresses that are banned for a time. It is made before the first fork. Names and
// addresses are compared without regard to case. A lock that can't be had leaves everything as it
// is.
class VGlobalDataCache final : public ITemporaryBans {
 public:
  static constexpr size_t kHostLimit = 16'384;
  static constexpr size_t kUserConnectionLimit = 5000;

  bool Create(IReportMessageParams& error);

  // Failures count from the address's first one until `window` seconds later, then anew. When the
  // table is full the oldest give way.
  uint64_t CountAuthenticationFailure(const VString& address, const VUnicodeString& user,
                                      uint32_t window);
  void ResetAuthenticationFailures(const VString& address);
  // His own alone: whoever logs in himself may have guessed at the passwords of others.
  void ForgetFailuresOf(const VUnicodeString& user, const VString& address);

  // Notes that process `pid` serves the user, unless he has `limit` connections already; one step
  // for all processes. A process counts once.
  bool AddUserConnection(const VUnicodeString& user, pid_t pid, uint64_t limit);
  // Takes the process's connection back. The session does it, or the master when the process ended;
  // whoever comes second finds nothing.
  bool RemoveUserConnection(pid_t pid);
  uint64_t GetUserConnectionCount(const VUnicodeString& user) const;


  // ITemporaryBans
  void Add(const VString& address, time_t time) override;
  bool Contains(const VString& address) const override;
  std::vector<VString> RemoveUntil(time_t time) override;

 private:
  struct Data;

  // With the lock held.
  uint64_t CountConnections(const VUnicodeString& user) const;
  void ForgetFailures(const VString& address, std::optional<size_t> user = {});

  mutable VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};

#pragma once

#include <sys/types.h>

#include <optional>
#include <span>

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "config/filters/ITemporaryBans.h"

// What all processes of a daemon count together: failed log-ins by client address, connections by
// user and without one, and the addresses that are banned for a time. It is made before the first
// fork. Names and addresses are compared without regard to case. A lock that can't be had leaves
// everything as it is.
class VGlobalDataCache final : public ITemporaryBans {
 public:
  static constexpr size_t kHostLimit = 16'384;
  static constexpr size_t kUserConnectionLimit = 5000;
  // How many clients there may be without a log-in: 1,000, and fewer on machines with less than 32
  // GB of memory. For each, PAM may compute the hash of a password, which takes 16 MB with
  // yescrypt.
  static size_t GetStrangerLimit();

  bool Create(IReportMessageParams& error);

  // Failures count from the address's first one until `window` seconds later, then anew. When the
  // table is full the oldest give way.
  uint64_t CountAuthenticationFailure(const VString& address, const VUnicodeString& user,
                                      uint32_t window);
  void ResetAuthenticationFailures(const VString& address);
  // His own alone: whoever logs in himself may have guessed at the passwords of others.
  void ForgetFailuresOf(const VUnicodeString& user, const VString& address);

  // Notes that process `pid` looks into a password from the address. False when it must wait: at a
  // time there are as many as the address has failures left before `limit`, or one. A process that
  // takes very long, as its directory is down, no longer counts; RemoveStranger ends a guess, too.
  bool BeginGuess(pid_t pid, const VString& address, uint64_t limit, uint32_t window);
  void EndGuess(pid_t pid);

  // Notes that process `pid` serves the user, unless he has `limit` connections already; one step
  // for all processes. A process counts once.
  bool AddUserConnection(const VUnicodeString& user, pid_t pid, uint64_t limit);
  // Takes the process's connection back. The session does it, or the master when the process ended;
  // whoever comes second finds nothing.
  bool RemoveUserConnection(pid_t pid);
  uint64_t GetUserConnectionCount(const VUnicodeString& user) const;

  // Notes a process whose client has not logged in yet. When there are too many of them, the
  // network with the most has to give one up: its oldest is forgotten and returned. Else 0.
  pid_t AddStranger(pid_t pid, const IInternetAddress& client);
  // A process whose user has logged off, but keeps his connection. He is the first to give way.
  pid_t AddFormerUser(pid_t pid);
  // For a client who finds all places taken: a former user is forgotten and returned, or one of the
  // network that has the most strangers, if that are more than of his own with him. Else 0.
  pid_t TakeStrangerFor(const IInternetAddress& client);
  // A process whose client has gone, and that only has commands of his left to run.
  void AddLeaving(pid_t pid);
  // Those that were taken or added so, and have not ended.
  size_t CountLeaving() const;
  // For a client who has logged in. False when his place was taken: the process is to end.
  bool KeepStranger(pid_t pid);
  void RemoveStranger(pid_t pid);


  // ITemporaryBans
  void Add(const VString& address, time_t time) override;
  bool Contains(const VString& address) const override;
  std::vector<VString> RemoveUntil(time_t time) override;

 private:
  struct Data;
  struct Stranger;

  static Stranger* FindFirstToLeave(std::span<Stranger> strangers);
  pid_t AddStranger(const Stranger& newcomer);

  // With the lock held.
  void NoteLeaving(pid_t pid);
  void ForgetStranger(pid_t pid);
  void ForgetGuess(pid_t pid);
  uint64_t CountConnections(const VUnicodeString& user) const;
  uint64_t CountFailures(const VString& address, uint32_t window) const;
  void ForgetFailures(const VString& address, std::optional<size_t> user = {});

  mutable VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};

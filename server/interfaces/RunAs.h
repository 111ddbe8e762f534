#pragma once

#include <sys/resource.h>

#include <functional>

#include "server/interfaces/IUser.h"

// Scopes in which the process has another effective user, other groups and another umask. Every
// operation on a user's files runs inside such a scope, on the event loop's thread; all else runs
// as the daemon. Scopes nest, and each restores the previous identity, also when an exception is
// thrown. If restoring fails, the process aborts rather than go on as the wrong user.
//
// Back as the daemon, the process keeps the user's groups for the next operation. See
// ProcessGroups.h for what that asks of the daemon.

// Aborts if the process can't switch to the user.
void RunAsUser(IUser& user, const std::function<void()>& function);
// The same as an object. Instead of aborting, it throws std::system_error, so that only the
// caller's operation fails.
class Impersonator {
 public:
  explicit Impersonator(IUser& user);
  ~Impersonator();
  Impersonator(const Impersonator&) = delete;
  Impersonator& operator=(const Impersonator&) = delete;

 private:
  UserPointer previous_;
};

// Runs the function as the daemon, also inside a scope of a user: for logs, triggers and answers.
void RunAsSelf(const std::function<void()>& function);

// Switches only the effective uid, for reading or writing a file that is already open. For that,
// groups and umask don't matter; the uid does, for quotas, reserved blocks and set-user-id bits. It
// takes a quarter of RunAsUser's system calls, which is cheap enough for every packet.
void RunWithUidOf(IUser& user, const std::function<void()>& function);

// Null while the process runs as the daemon.
IUser* GetImpersonatedUser();

// RLIMIT_FSIZE inside these scopes; the daemon's own files, such as its log, are not held to it.
void SetUserFileSizeLimit(rlim_t bytes);  // RLIM_INFINITY: as for the daemon
// Lifts that limit inside such a scope, for writing the log. The identity doesn't change.
void RunWithOwnFileSizeLimit(const std::function<void()>& function);

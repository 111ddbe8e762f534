#pragma once

#include <sys/resource.h>

#include <functional>

#include "server/interfaces/IUser.h"

// The identity under which the process works. It is the daemon's own; every operation on a user's
// files runs inside one of the following, on the thread of the event loop. Scopes nest, and each
// one returns to what was in force before, also when an exception passes. A switch back that fails
// ends the process: an identity that nobody asked for never survives.

// A user that the process can't become ends the process too.
void RunAsUser(IUser& user, const std::function<void()>& function);
void RunAsSelf(const std::function<void()>& function);

// Reads or writes a file the user opened. Nothing asks for his groups or umask there, but who he is
// decides on quotas, on blocks kept for root and on what becomes of set-user-id bits. At a quarter
// of the system calls, this suits every packet of an upload.
void RunAsWriter(IUser& user, const std::function<void()>& function);

// RLIMIT_FSIZE inside these scopes; the daemon's own files, such as its log, are not held to it.
void SetUserFileSizeLimit(rlim_t bytes);  // RLIM_INFINITY: as for the daemon
// For what the daemon writes for itself from within such a scope. The identity stays.
void RunWithOwnFileSizeLimit(const std::function<void()>& function);

// Null while the process works as itself.
IUser* GetImpersonatedUser();

// A scope in the user's identity. Throws std::system_error when the process can't become the user.
class Impersonator {
 public:
  explicit Impersonator(IUser& user);
  ~Impersonator();
  Impersonator(const Impersonator&) = delete;
  Impersonator& operator=(const Impersonator&) = delete;

 private:
  UserPointer previous_;
};

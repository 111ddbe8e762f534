#pragma once

#include <sys/types.h>

class IClientSession;
class IUser;

// The umask of the user's login shell, which is run to print it. Programs that its scripts start
// are killed. "Default Umask" if discovery is off, fails or takes too long, or if the user may run
// no shell.
mode_t ProbeUmask(IUser& user, const IClientSession& session);

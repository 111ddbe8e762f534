#pragma once

#include <sys/types.h>

class IClientSession;
class IUser;

// The mask for new files that the user's login shell sets: it is run once and asked, and leaves no
// program behind. "Default Umask" when discovery is off, fails or takes too long, and for those who
// may run no shell.
mode_t ProbeUmask(IUser& user, const IClientSession& session);

#pragma once

#include <sys/types.h>

class IUser;
class KovelConfig;

// The mask for new files that the user's login shell sets: it is run once and asked. "Default
// Umask" when discovery is off, fails or takes too long.
mode_t ProbeUmask(IUser& user, const KovelConfig& sessionConfig);

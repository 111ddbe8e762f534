#pragma once

#include <sys/types.h>

class IClientSession;
class IUser;

// Runs the user's login shell to find its umask. Programs that the shell's scripts start are
// killed. Returns `ifUnnamed` if the shell names none, as after «exec zsh» in ~/.profile. Returns
// "Default Umask" if discovery is off, fails or takes too long, or if the user is an internal one
// or may run no shell.
mode_t ProbeUmask(IUser& user, const IClientSession& session, mode_t ifUnnamed);

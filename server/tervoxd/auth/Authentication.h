#pragma once

#include "ssh/transport/Service.h"

// The server's side of the log-in, as the SSH library's service "ssh-userauth".
void RegisterAuthenticationService();
// Registers the methods "publickey", "password", "keyboard-interactive" and "none".
void RegisterAuthenticators();

#pragma once

#include <string_view>

#include "httpsd/logins/SharedLogin.h"

// Whether the client may use the log-in from this address. A log-in belongs to the first IPv4
// address and the first IPv6 network from which it is used. If the server has both, browsers try
// both for each connection and take the quicker one; and clients change the rest of their IPv6
// address.
bool AcceptAddress(SharedLogin& login, std::string_view address);

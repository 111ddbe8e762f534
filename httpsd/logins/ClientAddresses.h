#pragma once

#include <string_view>

#include "httpsd/logins/SharedLogin.h"

// Whether the client may use the log-in from this address. A log-in belongs to the first IPv4
// address and the first IPv6 network (/64) from which it is used. The user logged in from one of
// them, and this function stores the other. If the server has both kinds of addresses, browsers try
// both for each connection and take the quicker one. Within their network, clients change their
// IPv6 address.
bool AcceptAddress(SharedLogin& login, std::string_view address);

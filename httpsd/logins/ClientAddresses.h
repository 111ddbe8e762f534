#pragma once

#include <string_view>

#include "httpsd/logins/SharedLogin.h"

// Whether the client may use the log-in from this address. If the server has IPv4 and IPv6, a
// browser tries both for each connection and takes the quicker one. So a log-in has one address of
// each family, the first that it is used from. Of an IPv6 address only the network counts, as
// clients change the rest.
bool AcceptAddress(SharedLogin& login, std::string_view address);

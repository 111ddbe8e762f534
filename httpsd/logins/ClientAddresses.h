#pragma once

#include <string_view>

#include "httpsd/logins/SuperSession.h"

// Whether the client may use the log-in from this address. On a server with IPv4 and IPv6 a browser
// tries both for each connection and takes the quicker, so a log-in has one address of each family:
// the first that it is used from. Of IPv6 the network counts, as clients change the rest.
bool AcceptAddress(SuperSession& login, std::string_view address);

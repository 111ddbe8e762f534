#pragma once

#include "httpsd/logins/SuperSession.h"
#include "server/interfaces/IUser.h"

// Tells an account from a later one of the same name, and from itself with another password: a new
// one ends the web log-ins. Users of the internal database have an identifier. The system's have
// none, and a new account often gets the user id of the last one that was removed.
AccountMark GetAccountMark(const IUser& user);

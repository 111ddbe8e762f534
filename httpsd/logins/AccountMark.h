#pragma once

#include "httpsd/logins/SuperSession.h"
#include "server/interfaces/IUser.h"

// Tells an account from a later one of the same name. Users of the internal database have an
// identifier for that. The system's have none, and a new account often gets the user id of the last
// one that was removed: there it is the password's hash, so a new password ends the web log-ins
// too.
AccountMark GetAccountMark(const IUser& user);

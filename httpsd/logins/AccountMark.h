#pragma once

#include "httpsd/logins/SharedLogin.h"
#include "server/interfaces/IUser.h"

// Differs between two accounts that had the same name one after the other, and changes with the
// password, so that a new password ends the web log-ins. Users of the internal database have an
// identifier. Unix accounts have none, and a new one often gets the user id of the last one that
// was removed.
AccountMark GetAccountMark(const IUser& user);

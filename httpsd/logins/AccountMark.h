#pragma once

#include "httpsd/logins/SharedLogin.h"
#include "server/interfaces/IUser.h"

// A hash of the account's identity and its password. It changes if the user gets a new password,
// unless a directory such as LDAP has it, or if the account is removed and another one gets its
// name. No connection can then take over an earlier web log-in. A Unix user id alone doesn't
// identify an account: a new account often gets the id of the last one that was removed.
AccountMark GetAccountMark(const IUser& user);

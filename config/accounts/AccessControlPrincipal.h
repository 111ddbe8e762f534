#pragma once

#include "Library/VUtils/text/VBasicString.h"
#include "config/accounts/IUserInfo.h"
#include "config/accounts/VSecurityIdentifier.h"

class UserDatabaseFile;

enum class PrincipalLookup {
  Found,
  NotFound,
  Doubtful,     // the same, but so does a directory answer that is out of order
  Refused,      // "*" as a group
  SystemError,  // the account databases could not be asked; the last error tells why
};

// Whom an entry of an access list means: a Unix user or group, a user or group of the internal
// database, or everybody ("*"). A new one matches nobody.
class AccessControlPrincipal {
 public:
  // `database` is the internal user database when it is enabled, else null; a name that it knows
  // never falls back to the Unix accounts. Only Found changes the principal.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database);

  // For a Unix group. While a directory fails, one that was found before is taken as it was, so
  // that nobody gets out of his groups.
  PrincipalLookup ResolveGroup(const VString& name);

  bool Matches(const IUserInfo& user) const;
  bool IsInternal() const { return !identifier_.IsAbsent(); }

 private:
  bool isAllUsers_ = false;
  bool isGroup_ = false;
  VSecurityIdentifier identifier_;  // absent for Unix accounts
  uint32_t id_ = UINT32_MAX;        // uid or gid; no account has this one
};

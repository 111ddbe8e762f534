#pragma once

#include <vector>

#include "config/accounts/IUserInfo.h"
#include "config/accounts/VSecurityIdentifier.h"

class UserDatabaseEntity;
class UserDatabaseFile;

enum class PrincipalLookup {
  Found,
  NotFound,
  Doubtful,     // the same, but so does a directory answer that is out of order
  Refused,      // "*" as a group
  SystemError,  // the account databases could not be asked; the last error tells why
};

// The user or group that the internal database has by this name, or null, as without a database.
const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database);

struct UnixGroup {
  gid_t id;
  std::vector<VString> members;  // without those whose primary group it is
  bool operator==(const UnixGroup& other) const = default;
};

// Whom an entry of an access list means: a Unix user or group, a user or group of the internal
// database, or everybody ("*"). A new one matches nobody.
class AccessControlPrincipal {
 public:
  // `database` is the internal user database when it is enabled, else null. A user or group that it
  // knows by this name takes the place of the system's. A restriction is for both. And while a
  // directory fails, it takes an account that was ever found as it was, so that nobody gets out of
  // it. Only Found changes the principal.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database,
                          bool isRestriction = false);

  bool Matches(const IUserInfo& user) const;
  // For what takes rights away. Who is in a group of a directory lacks it while that is down, also
  // when his account is the machine's own; so whom the group named last counts, too.
  bool MayMatch(const IUserInfo& user) const;
  bool IsInternal() const { return !identifier_.IsAbsent(); }

 private:
  bool isAllUsers_ = false;
  VSecurityIdentifier identifier_;  // of the internal database, if it has the name
  VString account_;                 // several may share a number
  const UnixGroup* group_ = nullptr;
};

#pragma once

#include <optional>

#include "config/accounts/IUserInfo.h"
#include "config/accounts/VSecurityIdentifier.h"
#include "config/profile/IParser.h"

class UserDatabaseEntity;
class UserDatabaseFile;

enum class PrincipalLookup {
  Found,
  NotFound,
  Refused,      // "*" as a group
  SystemError,  // the account databases could not be asked; the last error tells why
};

// The user or group that the internal database has by this name, or null, as without a database.
const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database);

// Whom an entry of an access list means: a Unix user or group, a user or group of the internal
// database, or everybody ("*"). A new one matches nobody.
class AccessControlPrincipal {
 public:
  // `database` is the internal user database when it is enabled, else null. A user or group that it
  // knows by this name takes the place of the system's; a restriction is for both.
  //
  // It may be called again. An account that was found once isn't looked up any more, as it keeps
  // its name; groups are. A user without an account is the one who will have exactly this name.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database,
                          bool isRestriction = false);

  bool Matches(const IUserInfo& user) const;
  // For what takes rights away: a group that can't be looked up has everybody but root.
  bool MayMatch(const IUserInfo& user) const;
  bool IsInternal() const { return !identifier_.IsAbsent(); }

  // Logs that the name is another spelling of the account's own.
  void WarnOfSpelling(const VString& name, const ConfigPlace& place) const;

 private:
  PrincipalLookup FindUser(const VString& name);
  PrincipalLookup FindGroup(const VString& name);

  bool isAllUsers_ = false;
  bool isAccountFound_ = false;
  bool isGroupOutOfReach_ = false;
  VSecurityIdentifier identifier_;  // of the internal database, if it has the name
  VString account_;                 // its own name, as several may share a number
  std::optional<gid_t> group_;
};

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

// The internal database's user or group of this name. Null if there is none, or no database.
const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database);

// The users that an entry of an access list is for: a Unix user, the members of a Unix group, a
// user or group of the internal database, or everybody ("*"). Before Resolve it matches nobody.
class AccessControlPrincipal {
 public:
  // `database` is the internal user database, or null if it is off. If it has the name, the entry
  // is only for that account and not for the system's, unless `isForBothAccounts`.
  //
  // Each further call looks up groups again, and users that weren't found. Until a user is found,
  // the entry matches an account of exactly this name.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database,
                          bool isForBothAccounts = false);

  bool Matches(const IUserInfo& user) const;
  // For entries that take rights away: while a group can't be looked up, all users but root count
  // as its members.
  bool MayMatch(const IUserInfo& user) const;
  bool IsInternal() const { return !identifier_.IsAbsent(); }

  // Logs a warning if `name` spells the account's name in another way.
  void WarnOfSpelling(const VString& name, const ConfigPlace& place) const;

 private:
  PrincipalLookup FindUser(const VString& name);
  PrincipalLookup FindGroup(const VString& name);

  bool isAllUsers_ = false;
  bool isAccountFound_ = false;
  bool isGroupOutOfReach_ = false;
  VSecurityIdentifier identifier_;  // of the internal database, if it has the name
  VString account_;                 // the Unix user's name, as several may share a uid
  std::optional<gid_t> group_;
};

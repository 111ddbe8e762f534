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

// One that a list names, as it was found last.
struct ListedGroup {
  static constexpr auto kNone = static_cast<gid_t>(-1);

  gid_t id = kNone;
  std::vector<VString> members;  // without those whose primary group it is
  bool isAnswered = false;       // by the latest look-up
};

// Whom an entry of an access list means: a Unix user or group, a user or group of the internal
// database, or everybody ("*"). A new one matches nobody.
class AccessControlPrincipal {
 public:
  using KnownGroup = std::pair<const VString, ListedGroup>;  // by its name in the list

  // `database` is the internal user database when it is enabled, else null. A user or group that it
  // knows by this name takes the place of the system's. A restriction is for both. And while a
  // directory fails, an account that was ever found stays as it was, and a group has the members
  // that are remembered. Only Found changes the principal, and for a restriction Doubtful.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database,
                          bool isRestriction = false);

  bool Matches(const IUserInfo& user) const;
  // For restrictions: whoever lacks the group only because its directory is down still counts. A
  // directory may also list somebody whom the system doesn't take for a member; his account may be
  // another of that name, or the answer incomplete.
  bool MayMatch(const IUserInfo& user, bool countsListed) const;
  // At each log-in, for the time when a directory is down.
  static void RememberGroups(const IUserInfo& user);
  bool IsInternal() const { return !identifier_.IsAbsent(); }

 private:
  bool isAllUsers_ = false;
  VSecurityIdentifier identifier_;  // of the internal database, if it has the name
  VString account_;                 // several may share a number
  const KnownGroup* group_ = nullptr;
};

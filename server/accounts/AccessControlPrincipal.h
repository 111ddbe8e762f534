#pragma once

#include <compare>

#include "Library/VUtils/text/VBasicString.h"
#include "server/accounts/IUserInfo.h"
#include "server/accounts/VSecurityIdentifier.h"

class UserDatabaseFile;

enum class PrincipalLookup {
  Found,
  NotFound,
  Refused,      // "*" as a group
  SystemError,  // the account databases could not be asked; errno tells why
};

// Whom an entry of an access list means: a Unix user or group, a user or group of the internal
// database, or everybody ("*").
class AccessControlPrincipal {
 public:
  // `database` is the internal user database when it is enabled, else null; a name that it knows never
  // falls back to the Unix accounts.
  PrincipalLookup Resolve(const VString& name, bool isGroup, const UserDatabaseFile* database);

  bool Matches(const IUserInfo& user) const;
  bool IsGroup() const { return group_; }
  bool IsAllUsers() const { return allUsers_; }

  // "*" first, then groups, then users; Unix accounts before internal ones.
  std::strong_ordering operator<=>(const AccessControlPrincipal& other) const;
  bool operator==(const AccessControlPrincipal& other) const { return (*this <=> other) == 0; }

 private:
  bool allUsers_ = false;
  bool group_ = false;
  VSecurityIdentifier identifier_;  // absent for Unix accounts
  uint32_t id_ = 0;                 // uid or gid
};

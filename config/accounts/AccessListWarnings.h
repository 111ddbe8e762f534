#pragma once

#include <span>

#include "config/accounts/AccessControlList.h"

class ListedUser;

// Finds entries of access lists that do something else than they seem to say. The warnings name the
// entry's file and line.

// Warns of entries for the Unix account that all internal users work as, and for its groups: what
// they allow is allowed to every internal user. `anyInternalUser` is an internal user who is only
// in the group of all internal users.
void WarnOfSharedAccount(const AccessControlList& list, const ListedUser& anyInternalUser,
                         uint32_t rights);

// Where the next two functions look users up. This takes long if a directory service doesn't
// answer.
struct AccountSources {
  VString sharedAccount;             // the Unix account of all internal users
  const UserDatabaseFile* database;  // null if it is off
};
// Warns of users who are allowed less than one of their groups. They still have all that the group
// is allowed, as permissions add up.
void WarnOfUselessLimits(const AccessControlList& list, const AccountSources& accounts,
                         uint32_t rights);
// For lists of which only the first that matches a user counts. Warns of users who are also members
// of a group in an earlier list.
void WarnOfLateMembers(std::span<const AccessControlList* const> lists,
                       const AccountSources& accounts);

// Those of the rights that nobody has, perhaps by mistake: no entry allows them, or one allows them
// and another denies them to everybody. If a right is only denied to everybody, that is no mistake.
uint32_t FindRightsForNobody(const AccessControlList& list, uint32_t rights);
// Whether an entry allows only some of the rights.
bool AllowsSomeOnly(const AccessControlList& list, uint32_t rights);

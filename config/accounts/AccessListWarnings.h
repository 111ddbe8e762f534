#pragma once

#include <span>

#include "config/accounts/AccessControlList.h"

class ListedUser;

// Entries of access lists that do something else than they seem to say. What these functions log
// has the entry's place.

// Warns of entries for the Unix account that all internal users work as, and for its groups: what
// they allow is allowed to every internal user. `guest` is an internal user without internal
// groups.
void WarnOfSharedAccount(const AccessControlList& list, const ListedUser& guest, uint32_t rights);

// These two look accounts up, which takes long if a directory doesn't answer. Internal users are
// found in the database, which may be null.
struct AccountSources {
  VString sharedAccount;
  const UserDatabaseFile* database;
};
// Warns of users who are allowed less than one of their groups. They still have all that the group
// is allowed, as permissions add up.
void WarnOfLimitedMembers(const AccessControlList& list, const AccountSources& accounts,
                          uint32_t rights);
// For lists of which only the first that matches a user counts. Warns of users who are also members
// of a group in an earlier list.
void WarnOfLateMembers(std::span<const AccessControlList* const> lists,
                       const AccountSources& accounts);

// Those of the rights that nobody is allowed, though no entry denies them to everybody. The
// administrator may take them for granted.
uint32_t FindForgotten(const AccessControlList& list, uint32_t rights);
// Whether an entry allows only some of the rights.
bool AllowsSomeOnly(const AccessControlList& list, uint32_t rights);

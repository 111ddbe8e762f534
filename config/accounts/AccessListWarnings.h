#pragma once

#include <span>

#include "config/accounts/AccessControlList.h"

class ListedUser;

// Entries of access lists that do something else than they seem to say. What these functions log
// has the entry's place.

// All internal users work as one Unix account. What a list allows that account or one of its groups
// is allowed to each of them. `guest` is an internal user without groups of its own.
void WarnOfSharedAccount(const AccessControlList& list, const ListedUser& guest, uint32_t rights);

// These two look accounts up, which takes long if a directory doesn't answer. Internal users are
// found in the database, which may be null.
struct AccountSources {
  VString sharedAccount;
  const UserDatabaseFile* database;
};
// Permissions add up, so a user who is allowed less than a group still has all that it is allowed.
void WarnOfLimitedMembers(const AccessControlList& list, const AccountSources& accounts,
                          uint32_t rights);
// For lists of which the first that matches a user counts: users whose group an earlier one has.
void WarnOfLateMembers(std::span<const AccessControlList* const> lists,
                       const AccountSources& accounts);

// Those of the rights that nobody is allowed, though no entry denies them to everybody. The
// administrator may take them for granted.
uint32_t FindForgotten(const AccessControlList& list, uint32_t rights);
// Whether an entry allows only some of the rights.
bool AllowsSomeOnly(const AccessControlList& list, uint32_t rights);

/*
 * Looks through access lists for entries whose effect differs from their wording, and logs
 * warnings or returns what it found. The three functions that warn need lists that have been
 * through ResolveEntries, since they ask Entry::IsFor, as the access checks do. The last two
 * functions read only the names and rights as written, so they work on unresolved lists too.
 */
#include "config/accounts/AccessListWarnings.h"

#include <algorithm>

#include "config/accounts/AccountMessages.h"
#include "config/accounts/ListedUser.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ReadConfigFile.h"

using Entry = AccessControlList::Entry;

static void Warn(uint32_t id, const Entry& entry, const VString& other = {}) {
  WarnOfConfig(id, entry.name, std::to_string(entry.place.line), entry.place.file, other);
}

void WarnOfSharedAccount(const AccessControlList& list, const ListedUser& anyInternalUser,
                         uint32_t rights) {
  // Every Unix group passes this test for now; IsFor tells later whether the shared account is in
  // it.
  const auto isShared = [&anyInternalUser](const Entry& entry) {
    return entry.isAllow && !entry.principal.IsInternal() &&
           (entry.isGroup || entry.name == anyInternalUser.GetAccount());
  };
  for (const Entry& entry : list.GetEntries()) {
    // Rights that other entries allow or deny to every internal user need no warning.
    if (!isShared(entry) && entry.IsFor(anyInternalUser)) rights &= ~entry.rights;
  }
  // This needs a pass of its own, as an entry that settles a right may stand below the one in
  // question. With rights 3 and an allow entry of 1 for "*", only 2 is left to warn about.
  for (const Entry& entry : list.GetEntries()) {
    if (!isShared(entry) || !(entry.rights & rights) || !entry.IsFor(anyInternalUser)) continue;
    Warn(entry.isGroup ? msg::GroupOfAllInternal : msg::AccountOfAllInternal, entry,
         anyInternalUser.GetAccount());
  }
}

static ListedUser FindUser(const VString& name, const AccountSources& accounts) {
  const auto* const internal =
      accounts.database ? accounts.database->GetUser(VUnicodeString(name)) : nullptr;
  // An internal user gets the Unix groups of the shared account; any other name is looked up as a
  // Unix account itself.
  return internal ? ListedUser(accounts.sharedAccount, *internal) : ListedUser(name);
}

void WarnOfUselessLimits(const AccessControlList& list, const AccountSources& accounts,
                         uint32_t rights) {
  for (const Entry& user : list.GetEntries()) {
    const uint32_t own = user.rights & rights;
    // Tested before FindUser, which may be slow. A user who has all the rights can't have less
    // than a group.
    if (!user.isAllow || user.isGroup || own == rights || user.name == "*") continue;
    const ListedUser member = FindUser(user.name, accounts);
    for (const Entry& group : list.GetEntries()) {
      const uint32_t theirs = group.rights & rights;
      // The group must have all of the user's rights and at least one more: 1 against 3 counts,
      // but 2 against 1 doesn't, as neither includes the other.
      const bool isMore = (own | theirs) == theirs && own != theirs;
      if (!group.isAllow || !group.isGroup || !isMore || !group.IsFor(member)) continue;
      Warn(msg::PermissionsAddUp, user, group.name);
    }
  }
}

void WarnOfLateMembers(std::span<const AccessControlList* const> lists,
                       const AccountSources& accounts) {
  std::vector<const Entry*> earlierGroups;
  for (const AccessControlList* const list : lists) {
    for (const Entry& user : list->GetEntries()) {
      if (earlierGroups.empty() || user.isGroup || user.name == "*") continue;
      const ListedUser member = FindUser(user.name, accounts);
      const auto isMember = [&member](const Entry* group) { return group->IsFor(member); };
      if (std::ranges::any_of(earlierGroups, isMember)) Warn(msg::EntryComesTooLate, user);
    }
    // Groups are added only after the users of the same list were checked, because a user and his
    // group in one list don't compete. The pointers stay valid as the lists aren't changed
    // meanwhile.
    for (const Entry& entry : list->GetEntries()) {
      if (entry.isGroup) earlierGroups.push_back(&entry);
    }
  }
}

uint32_t FindRightsForNobody(const AccessControlList& list, uint32_t rights) {
  // With rights 15, allowed 3 and deniedToAll 6, the exclusive or is 5 and the result 10: 2 is
  // both allowed and denied, 8 is neither.
  uint32_t allowed = 0, deniedToAll = 0;
  for (const Entry& entry : list.GetEntries()) {
    if (entry.isAllow) allowed |= entry.rights;
    if (!entry.isAllow && entry.name == "*") deniedToAll |= entry.rights;
  }
  // A right needs no warning if an entry allows it, or if one denies it to everybody, but not both.
  return rights & ~(allowed ^ deniedToAll);
}

bool AllowsSomeOnly(const AccessControlList& list, uint32_t rights) {
  // Entries are judged one by one: 1 and 2 in separate entries make this true for rights 3, even
  // if both are for the same user.
  return std::ranges::any_of(list.GetEntries(), [rights](const Entry& entry) {
    return entry.isAllow && (entry.rights & rights) != rights;
  });
}

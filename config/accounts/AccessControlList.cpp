#include "config/accounts/AccessControlList.h"

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/ListedUser.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ReadConfigFile.h"

void AccessControlList::AddAllowEntry(const VString& name, bool isGroup, uint32_t rights,
                                      const ConfigPlace& place) {
  AddEntry({.name = name, .isAllow = true, .isGroup = isGroup, .rights = rights, .place = place});
}

void AccessControlList::AddDenyEntry(const VString& name, bool isGroup, uint32_t rights,
                                     const ConfigPlace& place) {
  AddEntry({.name = name, .isAllow = false, .isGroup = isGroup, .rights = rights, .place = place});
}

void AccessControlList::AddMember(const VString& name, bool isGroup, uint32_t rights,
                                  const ConfigPlace& place) {
  AddEntry({.name = name,
            .isAllow = true,
            .isGroup = isGroup,
            .rights = rights,
            .place = place,
            .isRestriction = true});
}

void AccessControlList::AddEntry(const Entry& added) {
  const auto same = std::ranges::find_if(entries_, [&](const Entry& entry) {
    return entry.name == added.name && entry.isAllow == added.isAllow &&
           entry.isGroup == added.isGroup;
  });
  if (same != entries_.end()) {
    same->rights |= added.rights;
  } else {
    entries_.push_back(added);
  }
}

static VReportMessageParams Explain(PrincipalLookup lookup, int error, const VString& name,
                                    bool isGroup) {
  if (lookup == PrincipalLookup::Refused) return VReportMessageParams(msg::EveryoneIsNoGroup);
  const uint32_t notFound = isGroup ? msg::GroupNameNotFound : msg::UserNameNotFound;
  const VReportMessageParams reason(lookup == PrincipalLookup::SystemError ? error : notFound);
  return VReportMessageParams(isGroup ? msg::GroupNotResolved : msg::UserNotResolved)
      .With(name)
      .With(reason.GetSingleLineTextTrimmed());
}

bool AccessControlList::ResolveEntries(const UserDatabaseFile* database, Scope scope,
                                       IReportMessageParams& report) {
  report.Reset(0);
  for (Entry& entry : entries_) {
    const PrincipalLookup lookup =
        entry.principal.Resolve(entry.name, entry.isGroup, database, entry.isRestriction);
    if (lookup == PrincipalLookup::Found) {
      if (scope == Scope::All) entry.principal.WarnOfSpelling(entry.name, entry.place);
      continue;
    }
    VReportMessageParams message =
        entry.place.Describe(Explain(lookup, VGetLastError(), entry.name, entry.isGroup));
    if (lookup == PrincipalLookup::Refused && !entry.isAllow) report.CopyFrom(&message);
    if (scope == Scope::All) LogConfigWarning(message);
  }
  return report.GetMessageId() == 0;
}

bool AccessControlList::IsAccessAllowed(const IUserInfo& user, uint32_t wanted) const {
  uint32_t granted = 0;
  for (const Entry& entry : entries_) {
    if (!entry.IsFor(user)) continue;
    if (entry.isAllow) {
      granted |= entry.rights;
    } else if (entry.rights & wanted) {
      return false;
    }
  }
  return (granted & wanted) == wanted;
}

bool AccessControlList::IsGrantedByUserEntry(const IUserInfo& user, uint32_t wanted) const {
  return std::ranges::any_of(entries_, [&](const Entry& entry) {
    return entry.isAllow && !entry.isGroup && (entry.rights & wanted) == wanted &&
           entry.IsFor(user);
  });
}

bool AccessControlList::AllowsSomeOnly(uint32_t rights) const {
  return std::ranges::any_of(entries_, [rights](const Entry& entry) {
    return entry.isAllow && (entry.rights & rights) != rights;
  });
}

uint32_t AccessControlList::FindForgotten(uint32_t rights) const {
  uint32_t allowed = 0, deniedToAll = 0;
  for (const Entry& entry : entries_) {
    if (entry.isAllow) allowed |= entry.rights;
    if (!entry.isAllow && entry.name == "*") deniedToAll |= entry.rights;
  }
  // Denying all is plain by itself, but beside users who are allowed it denies them, too.
  return rights & ~(allowed ^ deniedToAll);
}

static void Warn(uint32_t id, const VString& name, const ConfigPlace& place,
                 const VString& other = {}) {
  VReportMessageParams warning = VReportMessageParams(id)
                                     .With(name)
                                     .With(std::to_string(place.line))
                                     .With(place.file)
                                     .With(other);
  LogConfigWarning(warning);
}

void AccessControlList::WarnOfSharedAccount(const ListedUser& guest, uint32_t rights) const {
  const auto isShared = [&guest](const Entry& entry) {
    return entry.isAllow && !entry.principal.IsInternal() &&
           (entry.isGroup || entry.name == guest.GetAccount());
  };
  for (const Entry& entry : entries_) {
    // What all internal users have or lack in any case.
    if (!isShared(entry) && entry.IsFor(guest)) rights &= ~entry.rights;
  }
  for (const Entry& entry : entries_) {
    if (!isShared(entry) || !(entry.rights & rights) || !entry.IsFor(guest)) continue;
    Warn(entry.isGroup ? msg::GroupOfAllInternal : msg::AccountOfAllInternal, entry.name,
         entry.place, guest.GetAccount());
  }
}

static ListedUser FindMember(const VString& name, const VString& sharedAccount,
                             const UserDatabaseFile* database) {
  const auto* const internal = database ? database->GetUser(VUnicodeString(name)) : nullptr;
  return internal ? ListedUser(sharedAccount, *internal) : ListedUser(name);
}

void AccessControlList::WarnOfLimitedMembers(const VString& sharedAccount,
                                             const UserDatabaseFile* database,
                                             uint32_t rights) const {
  for (const Entry& user : entries_) {
    const uint32_t own = user.rights & rights;
    if (!user.isAllow || user.isGroup || own == rights || user.name == "*") continue;
    const ListedUser member = FindMember(user.name, sharedAccount, database);
    for (const Entry& group : entries_) {
      const uint32_t theirs = group.rights & rights;
      const bool isMore = (own | theirs) == theirs && own != theirs;
      if (!group.isAllow || !group.isGroup || !isMore || !group.IsFor(member)) continue;
      Warn(msg::PermissionsAddUp, user.name, user.place, group.name);
    }
  }
}

void AccessControlList::AddGroupsOf(const AccessControlList& other) {
  for (const Entry& entry : other.entries_) {
    if (entry.isGroup) AddEntry(entry);
  }
}

void AccessControlList::WarnOfMembersOf(const AccessControlList& groups,
                                        const VString& sharedAccount,
                                        const UserDatabaseFile* database) const {
  if (groups.entries_.empty()) return;
  for (const Entry& user : entries_) {
    if (user.isGroup || user.name == "*") continue;
    const ListedUser member = FindMember(user.name, sharedAccount, database);
    if (groups.IsAccessAllowed(member, user.rights)) {
      Warn(msg::EntryComesTooLate, user.name, user.place);
    }
  }
}

bool AccessControlList::operator==(const AccessControlList& other) const {
  return std::ranges::equal(entries_, other.entries_, [](const Entry& a, const Entry& b) {
    return a.name == b.name && a.isAllow == b.isAllow && a.isGroup == b.isGroup &&
           a.rights == b.rights;
  });
}

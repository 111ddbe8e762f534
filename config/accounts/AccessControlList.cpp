/*
 * Collects the entries of an access list and answers from them whether a user has the wanted
 * rights. The Add functions merge an entry with an earlier one of the same name, kind and
 * direction. ResolveEntries then fills in each entry's principal, and the two access checks
 * compare the user with those principals through Entry::IsFor, without looking up any names
 * themselves.
 */
#include "config/accounts/AccessControlList.h"

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "config/accounts/AccountMessages.h"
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
            .isForBothAccounts = true});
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
  // A refused name was never looked up, so the last error has nothing to do with it.
  if (lookup == PrincipalLookup::Refused) return VReportMessageParams(msg::EveryoneIsNoGroup);
  const uint32_t notFound = isGroup ? msg::GroupNameNotFound : msg::UserNameNotFound;
  const VReportMessageParams reason(lookup == PrincipalLookup::SystemError ? error : notFound);
  return VReportMessageParams(isGroup ? msg::GroupNotResolved : msg::UserNotResolved)
      .With(name)
      .With(reason.GetSingleLineTextTrimmed());
}

bool AccessControlList::ResolveEntries(const UserDatabaseFile* database, Warnings warnings,
                                       IReportMessageParams& report) {
  // Message id 0 stands for success in the return statement below.
  report.Reset(0);
  for (Entry& entry : entries_) {
    const PrincipalLookup lookup =
        entry.principal.Resolve(entry.name, entry.isGroup, database, entry.isForBothAccounts);
    if (lookup == PrincipalLookup::Found) {
      if (warnings == Warnings::Log) entry.principal.WarnOfSpelling(entry.name, entry.place);
      continue;
    }
    // The last error must still be the one that Resolve left, so nothing that could change it may
    // come in between.
    VReportMessageParams message =
        entry.place.Describe(Explain(lookup, VGetLastError(), entry.name, entry.isGroup));
    // The loop goes on after a refused deny entry, so that the other entries are resolved too. A
    // refused allow entry matches nobody and only causes a warning.
    if (lookup == PrincipalLookup::Refused && !entry.isAllow) report.CopyFrom(&message);
    if (warnings == Warnings::Log) LogConfigWarning(message);
  }
  return report.GetMessageId() == 0;
}

bool AccessControlList::IsAccessAllowed(const IUserInfo& user, uint32_t wanted) const {
  // Allow entries add up, so 1 from a user entry and 2 from a group entry satisfy a wanted 3. The
  // order of entries doesn't matter, as a matching deny of one wanted bit ends the search with
  // false wherever it stands.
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
  // Deny entries play no part here, and rights aren't added up: separate entries for 1 and 2 don't
  // answer for 3.
  return std::ranges::any_of(entries_, [&](const Entry& entry) {
    return entry.isAllow && !entry.isGroup && (entry.rights & wanted) == wanted &&
           entry.IsFor(user);
  });
}

bool AccessControlList::operator==(const AccessControlList& other) const {
  // Places and resolved principals are left out, so lists whose lines have only moved are equal.
  return std::ranges::equal(entries_, other.entries_, [](const Entry& a, const Entry& b) {
    return a.name == b.name && a.isAllow == b.isAllow && a.isGroup == b.isGroup &&
           a.rights == b.rights;
  });
}

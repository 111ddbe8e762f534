#pragma once

#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/accounts/AccessControlPrincipal.h"
#include "config/profile/IParser.h"

class ListedUser;

// Which users and groups have which rights. The bits mean what the list's use says. Deny entries
// win, allow entries add up; an empty list grants nothing.
//
// A list keeps its names as they were written. ResolveEntries finds the accounts behind them. Until
// then an entry has no effect.
class AccessControlList {
 public:
  // Rights for a name that the list has already are added to its entry.
  void AddAllowEntry(const VString& name, bool isGroup, uint32_t rights,
                     const ConfigPlace& place = {});
  void AddDenyEntry(const VString& name, bool isGroup, uint32_t rights,
                    const ConfigPlace& place = {});
  // Who is meant when the list itself is no permission: as for a denial, the internal user or group
  // of that name and the system's.
  void AddMember(const VString& name, bool isGroup, uint32_t rights, const ConfigPlace& place);
  void Clear() { entries_.clear(); }

  // All: when the file is read; a name that isn't found is logged as a warning. LogIn: before a
  // user is judged by the list, which looks up groups again and names that had no account, and logs
  // nothing.
  enum class Scope { LogIn, All };
  // False, with the message in `report`, when a deny entry names the group "*": the list would
  // admit users that it is meant to deny.
  bool ResolveEntries(const UserDatabaseFile* database, Scope scope, IReportMessageParams& report);

  // Every wanted bit is granted, and none is denied.
  bool IsAccessAllowed(const IUserInfo& user, uint32_t wanted) const;
  // One entry for a named user or for everybody grants all the bits.
  bool IsGrantedByUserEntry(const IUserInfo& user, uint32_t wanted) const;

  // Whether an entry allows only some of them.
  bool AllowsSomeOnly(uint32_t rights) const;

  // Those of the rights that nobody is allowed, though no entry denies them to everybody. Whoever
  // wrote the list may take them for granted.
  uint32_t FindForgotten(uint32_t rights) const;

  // Log which entries allow more of the rights than the list seems to. The first is for the account
  // that all internal users share and for its groups; `guest` is one who has no others. The second
  // is for users whose own permissions are fewer than a group's.
  void WarnOfSharedAccount(const ListedUser& guest, uint32_t rights) const;
  void WarnOfLimitedMembers(const VString& sharedAccount, const UserDatabaseFile* database,
                            uint32_t rights) const;

  // For lists of which the first one that matches counts: gather the groups of the earlier ones,
  // and log the users who are in one of them.
  void AddGroupsOf(const AccessControlList& other);
  void WarnOfMembersOf(const AccessControlList& groups, const VString& sharedAccount,
                       const UserDatabaseFile* database) const;

  bool operator==(const AccessControlList& other) const;  // the same entries in the same order

 private:
  struct Entry {
    VString name;
    bool isAllow;
    bool isGroup;
    uint32_t rights;
    ConfigPlace place;
    bool isRestriction = !isAllow;
    AccessControlPrincipal principal = {};

    bool IsFor(const IUserInfo& user) const {
      return isAllow ? principal.Matches(user) : principal.MayMatch(user);
    }
  };

  void AddEntry(const Entry& entry);

  std::vector<Entry> entries_;
};

#pragma once

#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/accounts/AccessControlPrincipal.h"
#include "config/profile/IParser.h"

// Which users and groups have which rights. What the bits mean depends on the option that holds the
// list. Deny entries win, allow entries add up; an empty list grants nothing.
//
// A list keeps its names as they were written. ResolveEntries finds the accounts behind them. Until
// then an entry has no effect.
class AccessControlList {
 public:
  struct Entry {
    VString name;
    bool isAllow;
    bool isGroup;
    uint32_t rights;
    ConfigPlace place;
    bool isForBothAccounts = !isAllow;  // see AddMember
    AccessControlPrincipal principal = {};

    bool IsFor(const IUserInfo& user) const {
      return isAllow ? principal.Matches(user) : principal.MayMatch(user);
    }
  };

  // If the list already has such an entry for the name, the rights are added to it.
  void AddAllowEntry(const VString& name, bool isGroup, uint32_t rights,
                     const ConfigPlace& place = {});
  void AddDenyEntry(const VString& name, bool isGroup, uint32_t rights,
                    const ConfigPlace& place = {});
  // For lists that only say whom a sub-configuration is for. If both the user database and the
  // system have an account of this name, the entry is for both, as a deny entry is.
  void AddMember(const VString& name, bool isGroup, uint32_t rights, const ConfigPlace& place);
  void Clear() { entries_.clear(); }
  const std::vector<Entry>& GetEntries() const { return entries_; }

  enum class Warnings { Log, Omit };  // about names that aren't found or have another spelling
  // Finds the accounts that the entries name. Each further call looks up groups again, and users
  // that weren't found, so sessions call this before they check a user.
  //
  // False, with the message in `report`, if a deny entry names the group "*": the list would admit
  // users that it is meant to deny.
  bool ResolveEntries(const UserDatabaseFile* database, Warnings warnings,
                      IReportMessageParams& report);

  // Every wanted bit is granted, and none is denied.
  bool IsAccessAllowed(const IUserInfo& user, uint32_t wanted) const;
  // One entry for a named user or for everybody grants all the bits.
  bool IsGrantedByUserEntry(const IUserInfo& user, uint32_t wanted) const;

  bool operator==(const AccessControlList& other) const;  // the same entries in the same order

 private:
  void AddEntry(const Entry& entry);

  std::vector<Entry> entries_;
};

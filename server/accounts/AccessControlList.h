#pragma once

#include <map>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "server/accounts/AccessControlPrincipal.h"

// Which users and groups have which rights. The bits mean what the list's use says. Deny entries win,
// allow entries add up; an empty list grants nothing.
//
// A list keeps its names as they were written. ResolveEntries finds the accounts behind them: when the
// configuration was read, when the user database was reloaded, and for names without an account before
// each session.
class AccessControlList {
 public:
  void AddAllowEntry(const VString& name, bool isGroup, uint32_t rights);
  void AddDenyEntry(const VString& name, bool isGroup, uint32_t rights);
  void Clear();

  enum class Scope { All, Missing };
  // Names that aren't found are logged as warnings (once) and stay without effect. False, with the
  // message in `report`, when a deny entry can't be resolved because of a system error or names the
  // group "*"; an earlier result stays in force then.
  bool ResolveEntries(const UserDatabaseFile* database, Scope scope, IReportMessageParams& report);

  // Every wanted bit is granted, and none is denied.
  bool IsAccessAllowed(const IUserInfo& user, uint32_t wanted) const;
  // One entry for a named user or for everybody grants all the bits.
  bool IsGrantedByUserEntry(const IUserInfo& user, uint32_t wanted) const;

  bool operator==(const AccessControlList& other) const;  // the same entries in the same order

 private:
  struct Entry {
    VString name;
    bool allow;
    bool isGroup;
    uint32_t rights;
    bool resolved = false;
    AccessControlPrincipal principal;
  };

  std::vector<Entry> entries_;
  std::map<AccessControlPrincipal, uint32_t> allow_, deny_;
};

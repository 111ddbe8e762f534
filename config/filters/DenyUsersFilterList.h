#pragma once

#include "Library/VUtils/text/VStringArray.h"
#include "config/filters/DenyFilterListBase.h"

// Users who may not log in, by name. The line «ann # has left» refuses both «ann» and a user whose
// name is the whole line, as a name may hold a '#'.
class DenyUsersFilterList final : public DenyFilterListBase {
 public:
  DenyUsersFilterList();

  // Names are compared without regard to case.
  bool IsUserAllowed(const wchar_t* name) const;
  // The names that have a domain, «CORP\ann» or «ann@corp.test». On this machine, the same account
  // may have another name.
  VStringArray GetNamesWithDomain() const;

 private:
  void Clear() override;
  bool AddEntry(const VString& line) override;

  VStringArray names_;
};

#pragma once

#include "Library/VUtils/text/VStringArray.h"
#include "config/filters/DenyFilterListBase.h"

// Users who may not log in, by name. «ann # has left» stands for «ann» as well as for itself, as a
// name may hold the sign.
class DenyUsersFilterList final : public DenyFilterListBase {
 public:
  DenyUsersFilterList();

  // Names are compared without regard to case.
  bool IsUserAllowed(const wchar_t* name) const;
  // Those of a directory's form, such as «CORP\ann». They may mean an account of another name.
  VStringArray GetDirectoryNames() const;

 private:
  void Clear() override;
  bool AddEntry(const VString& line) override;

  VStringArray names_;
};

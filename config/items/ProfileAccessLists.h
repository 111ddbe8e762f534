#pragma once

#include "config/accounts/AccessControlList.h"
#include "config/items/NotStored.h"
#include "config/profile/VProfile.h"

// An item whose value has access lists. Their names are looked up after the user database was read.
// Beside each T there is a function that finds them:
//
//   std::vector<AccessControlList*> GetAccessLists(T& value);
template <class T, class Form>
class ProfileAccessLists : public VProfile2<T, Form> {
 public:
  using VProfile2<T, Form>::VProfile2;

  // As AccessControlList::ResolveEntries, for every list. The last failure stays in the report.
  bool ResolveEntries(const UserDatabaseFile* database, AccessControlList::Warnings warnings,
                      IReportMessageParams& report) {
    report.Reset(0);
    for (AccessControlList* list : GetAccessLists(this->GetOwnValue())) {
      VReportMessageParams outcome;
      if (!list->ResolveEntries(database, warnings, outcome)) report.CopyFrom(&outcome);
    }
    return report.GetMessageId() == 0;
  }
};

inline std::vector<AccessControlList*> GetAccessLists(AccessControlList& list) {
  return {&list};
}

/*
 * Looks up a Unix account and its groups once, on construction, and answers later questions from
 * that copy and the internal user's record.
 */
#include "config/accounts/ListedUser.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>

#include "Library/VUtils/system/Retry.h"

ListedUser::ListedUser(const VString& account, const UserDatabaseUser& internal)
    : internal_(internal) {
  constexpr int kMostGroups = 1024;
  const passwd* const entry = Retry([&] { return getpwnam(account.c_str()); }, IsInterrupted);
  if (!entry) return;
  account_ = entry->pw_name;
  // Goes in as the room in the vector and comes back as the number of groups.
  int count = kMostGroups;
  groups_.resize(kMostGroups);
  const int found = getgrouplist(account_.c_str(), entry->pw_gid, groups_.data(), &count);
  // With more than 1024 groups the call returns -1, and the partial list is dropped.
  groups_.resize(found == -1 ? 0 : static_cast<size_t>(count));
}

bool ListedUser::MatchesGroup(gid_t gid) const {
  return std::ranges::find(groups_, gid) != groups_.end();
}

bool ListedUser::MatchesIdentifier(const VSecurityIdentifier& identifier) const {
  return identifier == internal_.GetSecurityIdentifier() || internal_.IsMemberOf(identifier);
}

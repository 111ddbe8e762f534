#include "config/accounts/ListedUser.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VTime.h"

static VFileTime lastSlow;

bool ListedUser::IsDirectorySlow() {
  constexpr VFileTime kLongest = 60 * kFileTimeSecond;
  return lastSlow != 0 && VGetMonotonicTime() - lastSlow < kLongest;
}

ListedUser::ListedUser(const VString& account, const UserDatabaseUser& internal)
    : internal_(internal) {
  const VFileTime begin = VGetMonotonicTime();
  LookUp(account);
  const VFileTime end = VGetMonotonicTime();
  if (end - begin > kFileTimeSecond) lastSlow = end;
}

void ListedUser::LookUp(const VString& account) {
  constexpr int kMostGroups = 1024;
  const passwd* const entry = Retry([&] { return getpwnam(account.c_str()); }, IsInterrupted);
  if (!entry) return;
  account_ = entry->pw_name;
  int count = kMostGroups;
  groups_.resize(kMostGroups);
  const int found = getgrouplist(account_.c_str(), entry->pw_gid, groups_.data(), &count);
  groups_.resize(found == -1 ? 0 : static_cast<size_t>(count));
}

bool ListedUser::MatchesGroup(gid_t gid) const {
  return std::ranges::find(groups_, gid) != groups_.end();
}

bool ListedUser::MatchesIdentifier(const VSecurityIdentifier& identifier) const {
  return identifier == internal_.GetSecurityIdentifier() || internal_.IsMemberOf(identifier);
}

/*
 * Keeps track of the effective user and groups, so that changes already in force cost no system
 * call. Set puts a user's groups in place, Become then switches to the user, and BecomeSelf must
 * come before RestoreOwn can take the groups back.
 */
#include "Library/VUtils/system/ProcessGroups.h"

#include <grp.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>

namespace process_groups {

namespace {

struct Groups {
  gid_t group;
  std::vector<gid_t> others;
};

std::optional<Groups> userGroups;  // while the process has them
bool worksAsSelf = true;

// The first call comes before the process has taken a user's groups.
const Groups& GetOwn() {
  static const Groups own = {getgid(), GetInForce()};
  return own;
}

}  // namespace

std::vector<gid_t> GetInForce() {
  const int count = std::max(0, getgroups(0, nullptr));
  std::vector<gid_t> groups(static_cast<size_t>(count));
  groups.resize(static_cast<size_t>(std::max(0, getgroups(count, groups.data()))));
  return groups;
}

uid_t GetOwnUser() {
  static const uid_t own = getuid();
  return own;
}

bool Become(uid_t user) {
  const uid_t own = GetOwnUser();
  if (seteuid(user) != 0) return false;
  worksAsSelf = user == own;
  return true;
}

bool BecomeSelf() {
  return worksAsSelf || Become(GetOwnUser());
}

bool Set(gid_t group, const std::vector<gid_t>& groups) {
  if (userGroups && userGroups->group == group && userGroups->others == groups) return true;
  RestoreOwn();
  // Notes the process's own groups while it still has them; after setgroups it would be too late.
  GetOwn();
  if (setgroups(groups.size(), groups.data()) != 0) return false;
  // Noted before the group is changed: if setegid fails, RestoreOwn sees that there is something
  // to undo.
  userGroups = {group, groups};
  if (setegid(group) == 0) return true;
  RestoreOwn();
  return false;
}

void RestoreOwn() {
  if (!userGroups || !worksAsSelf) return;
  // Set calls this after a failure, whose errno must reach its caller.
  const int error = errno;
  const Groups& own = GetOwn();
  if (setegid(own.group) != 0 || setgroups(own.others.size(), own.others.data()) != 0) abort();
  userGroups.reset();
  errno = error;
}

}  // namespace process_groups

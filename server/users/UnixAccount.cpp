#include "server/users/UnixAccount.h"

#include <grp.h>
#include <paths.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/users/UserMessages.h"

static constexpr int kMaximumGroups = 1024;

std::optional<UnixAccount> UnixAccount::Find(const VUnicodeString& name,
                                             IReportMessageParams& error) {
  std::string native;
  const passwd* entry = nullptr;
  if (VFileNameToNative(name, native)) {
    entry = Retry([&] { return getpwnam(native.c_str()); }, IsInterrupted);
    if (!entry && errno == 0) errno = ENOENT;
  }
  if (!entry) {
    error.Reset(static_cast<uint32_t>(VGetLastError()));
    return {};
  }

  UnixAccount account;
  account.name = entry->pw_name;
  account.home = entry->pw_dir;
  account.shell = *entry->pw_shell ? entry->pw_shell : _PATH_BSHELL;
  account.uid = entry->pw_uid;
  account.gid = entry->pw_gid;

  int count = kMaximumGroups;
  account.groups.resize(kMaximumGroups);
  if (getgrouplist(account.name.c_str(), account.gid, account.groups.data(), &count) == -1) {
    error.Reset(msg::GroupsNotFound);
    error.AddInsert(name.c_str());
    return {};
  }
  account.groups.resize(static_cast<size_t>(count));
  return account;
}

bool UnixAccount::IsMemberOf(gid_t group) const {
  return group == gid || std::ranges::find(groups, group) != groups.end();
}

static std::vector<gid_t> ReadGroups() {
  std::vector<gid_t> groups(NGROUPS_MAX);
  groups.resize(static_cast<size_t>(std::max(0, getgroups(NGROUPS_MAX, groups.data()))));
  return groups;
}

// The process's own groups: the first to ask works as itself.
static const std::vector<gid_t>& GetOwnGroups() {
  static const std::vector<gid_t> groups = ReadGroups();
  return groups;
}

static bool RestoreOwnIdentity() {
  const std::vector<gid_t>& groups = GetOwnGroups();
  return seteuid(getuid()) == 0 && setegid(getgid()) == 0 &&
         setgroups(groups.size(), groups.data()) == 0;
}

bool UnixAccount::Impersonate() const {
  if (geteuid() == uid) return true;
  GetOwnGroups();
  if (setgroups(groups.size(), groups.data()) != 0) return false;
  if (setegid(gid) == 0 && seteuid(uid) == 0) return true;
  const int error = errno;
  if (!RestoreOwnIdentity()) abort();
  errno = error;
  return false;
}

bool UnixAccount::Revert() {
  return geteuid() == getuid() || RestoreOwnIdentity();
}

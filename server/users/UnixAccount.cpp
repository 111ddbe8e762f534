#include "server/users/UnixAccount.h"

#include <grp.h>
#include <paths.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/ProcessGroups.h"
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
  account.groupsForFiles = account.groups;
  return account;
}

bool UnixAccount::IsMemberOf(gid_t group) const {
  return group == gid || std::ranges::find(groups, group) != groups.end();
}

bool UnixAccount::Impersonate() const {
  if (uid == process_groups::GetOwnUser()) {
    process_groups::RestoreOwn();
    return true;
  }
  if (!process_groups::Set(gid, groupsForFiles)) return false;
  if (process_groups::Become(uid)) return true;
  process_groups::RestoreOwn();
  return false;
}

bool UnixAccount::Revert() {
  return process_groups::BecomeSelf();
}

#pragma once

#include <sys/types.h>

#include <optional>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"

// An account of the system and its groups, as they were when it was looked up. Texts are the
// system's bytes.
struct UnixAccount {
  // No value if there is no such account, or if its groups can't be found or are too many. The
  // reason is in `error`: an errno, or msg::GroupsNotFound.
  static std::optional<UnixAccount> Find(const VUnicodeString& name, IReportMessageParams& error);

  bool IsMemberOf(gid_t group) const;

  // Switch the process's effective user, group and supplementary groups to the account, and back.
  // After a failure nothing has changed, and the cause is in the last error. After Revert, the
  // groups stay in force until process_groups::RestoreOwn.
  bool Impersonate() const;
  static bool Revert();

  VString name;
  VString home;
  VString shell;
  uid_t uid = 0;
  gid_t gid = 0;
  std::vector<gid_t> groups;          // the primary one included
  std::vector<gid_t> groupsForFiles;  // with those that PAM has added
};

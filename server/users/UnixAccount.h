#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"

struct passwd;

// Until `isWanted` is true for one of the accounts in the machine's own file, which has none of a
// directory. Nothing where the file can't be read for now.
std::optional<bool> HasLocalAccount(const std::function<bool(const passwd&)>& isWanted);

// An account of the system and its groups, as they were when it was looked up. Texts are the
// system's bytes.
struct UnixAccount {
  // Nothing, with the reason in `error`: msg::GroupsNotFound, also for more groups than a process
  // is given, else the system's.
  static std::optional<UnixAccount> Find(const VUnicodeString& name, IReportMessageParams& error);

  bool IsMemberOf(gid_t group) const;

  // Gives the account's identity, with the groups for files, to a process that works as itself, and
  // takes it back: the effective user and group, and the supplementary groups. All or nothing, with
  // the cause in the last error. The groups stay in force until process_groups::RestoreOwn.
  bool Impersonate() const;
  static bool Revert();

  VString name;
  VString home;
  VString shell;
  uid_t uid = 0;
  gid_t gid = 0;
  std::vector<gid_t> groups;  // the primary one included
  std::vector<gid_t> groupsForFiles;
};

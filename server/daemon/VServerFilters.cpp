// The files of denied hosts and users and the user database, which may change at any time.

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/filters/FilterMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/VServer.h"
#include "server/interfaces/SessionLog.h"

void VServer::RefreshFilters() {
  denyHosts_.Load(config_->DenyHostAfterFailure ? config_->DenyHostsFile->c_str() : L"");
  if (!config_->DenyHostAfterFailure) denyHosts_.LiftTemporaryBans();
  LoadAccounts(StatAccountFiles());
}

VServer::AccountFiles VServer::StatAccountFiles() const {
  return {VFileStatus(config_->UserDatabaseFile->c_str()).GetStat(),
          VFileStatus(config_->DenyUsersFile->c_str()).GetStat()};
}

void VServer::LoadAccounts(const AccountFiles& files) {
  accountFiles_ = files;
  config_->ReloadDenyUsersList(config_->EnableDenyUsers ? config_->DenyUsersFile->c_str() : L"");
  RefreshUserDatabase();
}

// Called up to once a second for a web client, and therefore reads the files, and logs faults in
// them, only after a change.
void VServer::RefreshAccounts() {
  const AccountFiles files = StatAccountFiles();
  const auto isSame = [](const struct stat& one, const struct stat& other) {
    return IsSameVersion(one, other) && one.st_mode == other.st_mode && one.st_uid == other.st_uid;
  };
  if (!std::ranges::equal(files, accountFiles_, isSame)) LoadAccounts(files);
}

static bool IsDatabaseFileUsable(const VUnicodeString& path) {
  const VFileStatus file(path.c_str());
  if (!file.Exists()) {
    Report(topic::kError, msg::UserDatabaseMissing, path);
    return false;
  }
  if (!IsRootOnly(file.GetStat())) {
    Report(topic::kError, msg::UserDatabaseUnsafe, path, L"root");
    return false;
  }
  return true;
}

void VServer::RefreshUserDatabase() {
  ProfileUserDatabase& item = config_->UserDatabaseFile;
  const UserDatabaseFile& database = item.GetUserDatabase();
  const bool isUsable = config_->EnableUserDatabase && IsDatabaseFileUsable(database.GetPath());
  const bool isStale = isUsable && database.HasFileChanged();
  if (isUsable == database.IsEnabled() && !isStale) return;
  item.EnableDatabase(false);  // forgets the old contents
  item.EnableDatabase(isUsable);
}

void VServer::ResolveAccessLists() {
  VReportMessageParams ignored;  // a configuration with faulty lists was refused when it was loaded
  config_->ResolveAccessLists(AccessControlList::Warnings::Omit, ignored);
}

bool VServer::IsConnectionLimitReached(size_t connections) const {
  const size_t limit = config_->MaximumTotalConnections;
  return limit != 0 && connections >= limit;
}

bool VServer::IsHostAllowed(const IClientSession& session, const ResolvedHost& client) {
  // Other sessions may have added hosts to the file since RefreshFilters. If the file is missing,
  // RefreshFilters has logged that.
  if (const wchar_t* const path = config_->DenyHostsFile->c_str();
      config_->DenyHostAfterFailure && VFileStatus(path).Exists()) {
    denyHosts_.Load(path);
  }
  VReportMessageParams refusal;
  if (denyHosts_.IsHostAllowed(client, config_->DenyHostUnbanTime, refusal,
                               connectionFilters_.IsTrustedAddress(client))) {
    return true;
  }
  session.InsertSessionId(refusal);
  refusal.With(session.GetClientAddressText()).With(config_->DenyHostsFile->c_str());
  LogForSession(session, topic::kDebug, refusal);
  return false;
}

void VServer::DenyHostPermanently(const AddressPointer& address, uint32_t failures) {
  denyHosts_.BanInFile(address, config_->DenyHostsFile->c_str(), failures);
}

void VServer::DenyHostTemporarily(const AddressPointer& address, time_t bannedAt) {
  denyHosts_.AddTemporaryBan(address, bannedAt);
}

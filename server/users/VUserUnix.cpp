#include "server/users/VUserUnix.h"

#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>

#include "CommonCrypto/AccountNames.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ServerConfig.h"
#include "config/accounts/UserDatabaseFile.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/interfaces/UserLimits.h"
#include "server/users/CutForLog.h"
#include "server/users/LoginWatchdog.h"
#include "server/users/RefusalTime.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

static constexpr int kGroupsDebugLevel = 3;

UserPointer CreateUser(uint32_t sessionId) {
  return MakeObject<VUserUnix>(sessionId);
}

void VUserUnix::Log(int32_t topic, const VReportMessageParams& message) const {
  LogForUser(*this, GetDisplayName(), topic, message);
}

void VUserUnix::LogWithAccountName(int32_t topic, const VReportMessageParams& message) const {
  LogForUser(*this, GetAccountName(), topic, message);
}

// ---- Identity. ----

void VUserUnix::ReplaceIdentity(const VUnicodeString& name) {
  LogOff();
  who_ = std::make_unique<Identity>();
  who_->givenName = name;
  who_->name = CutForLog(name);
}

UserNameOutcome VUserUnix::SetUserName(const VUnicodeString& name, bool checkDeniedUsers) {
  if (checkDeniedUsers) GetServer()->RefreshAccounts();
  refusal_time::Start();
  // If the look-up takes too long, the watchdog ends the process. The master of tervox-httpsd,
  // which looks up users whose web log-ins have ended, must go on, and so passes false.
  std::optional<LoginWatchdog> watchdog;
  if (checkDeniedUsers) watchdog.emplace();
  const bool isSame = who_->isLookedUp && name == who_->givenName && IsEntryCurrent();
  if (!isSame) {
    ReplaceIdentity(name);
    LookUp();
  }
  if (checkDeniedUsers && IsDenied()) {
    ReplaceIdentity(name);
    return UserNameOutcome::Refused;
  }
  return isSame ? UserNameOutcome::Same : UserNameOutcome::New;
}

static std::array<struct stat, 3> StatSystemFiles() {
  return {VFileStatus("/etc/passwd").GetStat(), VFileStatus("/etc/shadow").GetStat(),
          VFileStatus("/etc/group").GetStat()};
}

// Any change of these files may concern the user's password, groups or expiry.
bool VUserUnix::IsStillAdmitted() const {
  if (VGetElapsedSince(who_->lastAdmitted) < kFileTimeSecond) return true;
  const bool isAdmitted =
      IsAdmitted() &&
      (IsInternalUser() || std::ranges::equal(who_->systemFiles, StatSystemFiles(), IsSameVersion));
  if (isAdmitted) who_->lastAdmitted = VGetMonotonicTime();
  return isAdmitted;
}

bool VUserUnix::IsAdmitted() const {
  GetServer()->RefreshAccounts();
  return IsEntryCurrent() && !IsDenied();
}

bool VUserUnix::IsDenied() const {
  const auto config = GetServerConfig();
  // A directory may call the account «joe@corp.example» where the file has «joe».
  VUnicodeString domain, nameAlone;
  SplitAccountName(GetUserName(), domain, nameAlone);
  const bool isDenied = !config->IsUserAllowedByDenyUsers(who_->givenName.c_str()) ||
                        !config->IsUserAllowedByDenyUsers(GetUserName().c_str()) ||
                        (!IsInternalUser() &&
                         (!config->IsUserAllowedByDenyUsers(nameAlone.c_str()) ||
                          IsInUserOrGroupList(config->GetDeniedNamesWithDomain(), /*groups=*/{})));
  if (isDenied) {
    Log(topic::kAuthentication, MakeSessionMessage(*this, msg::UserInDenyFile, GetDisplayName(),
                                                   config->DenyUsersFile->c_str(), clientHost_));
  }
  return isDenied;
}

bool VUserUnix::IsEntryCurrent() const {
  const auto config = GetServerConfig();
  const UserDatabaseUser* const entry =
      config->UserDatabaseFile.GetUserDatabase().GetUser(who_->givenName);
  return entry ? who_->internal == *entry : !who_->internal;
}

void VUserUnix::LookUp() {
  who_->systemFiles = StatSystemFiles();
  who_->lastAdmitted = VGetMonotonicTime();
  const auto config = GetServerConfig();
  const auto& database = config->UserDatabaseFile.GetUserDatabase();
  if (const UserDatabaseUser* user = database.GetUser(who_->givenName)) {
    who_->internal = *user;
  } else if (database.IsEnabled()) {
    VReportMessageParams message = MakeSessionMessage(*this, msg::UserNotInDatabase, who_->name);
    message.AddMessageInsert(msg::InternalUserDatabase);
    Log(topic::kDebug, message);
  }
  if (LookUpAccount(/*reportMissing=*/false) && !IsInternalUser()) who_->name = GetAccountName();
  who_->isLookedUp = true;
}

bool VUserUnix::LookUpAccount(bool reportMissing) {
  const auto config = GetServerConfig();
  const VUnicodeString name =
      IsInternalUser() ? config->UserDatabaseLocalUserName.GetValue() : who_->givenName;
  VReportMessageParams error;
  who_->account = UnixAccount::Find(name, error);
  if (!who_->account) {
    const bool lacksGroups = error == msg::GroupsNotFound;
    if (lacksGroups || reportMissing) {
      VReportMessageParams message =
          MakeSessionMessage(*this, lacksGroups ? msg::GroupsNotSet : msg::AccountNotFound);
      if (IsInternalUser() && name.IsEmpty()) {
        message.AddMessageInsert(msg::LocalUserNameMissing);
      } else {
        message.AddInsert(CutForLog(name));
      }
      message.AddInsert(error.GetSingleLineTextTrimmed());
      LogWithAccountName(topic::kConnection, message);
    }
    return false;
  }
  if (config->LogTopicDebugLevel >= kGroupsDebugLevel) {
    std::string groups = std::to_string(who_->account->gid);
    for (const gid_t group : who_->account->groups) groups += "," + std::to_string(group);
    LogWithAccountName(topic::kDebug, MakeSessionMessage(*this, msg::GroupsFound, name, groups));
  }
  return true;
}

VUnicodeString VUserUnix::GetUserName() const {
  return IsInternalUser() ? who_->internal->GetName() : who_->name;
}

VUnicodeString VUserUnix::GetDisplayName() const {
  return IsInternalUser() ? JoinAccountName(UserDatabase::kDomain, GetUserName()) : who_->name;
}

VUnicodeString VUserUnix::GetAccountName() const {
  return Exists() ? VFileNameFromNative(who_->account->name) : who_->name;
}

VUnicodeString VUserUnix::GetShell() const {
  return Exists() ? VFileNameFromNative(who_->account->shell) : VUnicodeString();
}

VUnicodeString VUserUnix::GetHomeDirectory(bool create) {
  if (!Exists()) return {};
  VUnicodeString home;
  if (IsInternalUser()) home = GetServerConfig()->UserDatabaseHomeDirectory;
  if (home.IsEmpty()) return VFileNameFromNative(who_->account->home);

  ReplaceToken(home, L"$USER", GetUserName().c_str(), /*caseSensitive=*/false);
  if (create && !CreateHome(home)) {
    Log(topic::kDebug, MakeSessionMessage(*this, msg::HomeNotCreated, home, ErrorText()));
  }
  return home;
}

bool VUserUnix::CreateHome(const VUnicodeString& home) {
  try {
    const Impersonator identity(*this);
    return CreateDirectoryTree(home.c_str());
  } catch (const std::system_error& error) {
    VSetLastError(error.code().value());
    return false;
  }
}

// ---- Rights. ----

bool VUserUnix::MatchesIdentifier(const VSecurityIdentifier& identifier) const {
  return IsInternalUser() && (who_->internal->GetSecurityIdentifier() == identifier ||
                              who_->internal->IsMemberOf(identifier));
}

bool VUserUnix::CheckAccess(const AccessControlList& list, uint32_t rights) const {
  return Exists() && list.IsAccessAllowed(*this, rights);
}

bool VUserUnix::HasDirectGrant(const AccessControlList& list, uint32_t rights) const {
  return Exists() && list.IsGrantedByUserEntry(*this, rights);
}

VUnicodeString VUserUnix::FindSubconfiguration(const KovelConfig& config) const {
  return Exists() ? FindUserSubconfig(config.SubconfigurationUserMap, *this) : VUnicodeString();
}

// Directory services such as LDAP take several spellings of a name, such as «ANN» and
// «ann@corp.example». Only names that may be such spellings are looked up, as the list may have
// thousands of others.
static bool MayBeSpelling(const VUnicodeString& name, const VUnicodeString& account) {
  VUnicodeString domain, user;
  SplitAccountName(account, domain, user);
  return name.find_first_of(L"@\\") != name.npos || user.CompareNoCase(name) == 0;
}

bool VUserUnix::IsInUserOrGroupList(const VStringArray& users, const VStringArray& groups) const {
  if (!Exists()) return false;
  const VUnicodeString account = GetAccountName();
  const auto mayMean = [this](const VUnicodeString& name, bool isGroup) {
    std::string native;
    AccessControlPrincipal principal;
    if (!VFileNameToNative(name, native)) return false;
    principal.Resolve(native.c_str(), isGroup, /*database=*/nullptr);
    return principal.MayMatch(*this);
  };
  const auto isUser = [&](const VUnicodeString& name) {
    return name == L"*" || name == account ||
           (MayBeSpelling(name, account) && mayMean(name, /*isGroup=*/false));
  };
  const auto isMemberOf = [&](const VUnicodeString& name) {
    return mayMean(name, /*isGroup=*/true);
  };
  return std::ranges::any_of(users, isUser) || std::ranges::any_of(groups, isMemberOf);
}

bool VUserUnix::IsRestrictedToHome(const KovelConfig& config) const {
  return config.RestrictSFTPToHome || GetServerConfig()->RestrictSFTPToHome || IsChrooted(config);
}

// ---- The identity of the process. ----

static constexpr mode_t kOwnUmask = 077;

// Sets the process's umask. No other function leaves it changed, so this one needs no system call
// if the value is the same as last time.
static void PutInForce(mode_t mask) {
  static std::optional<mode_t> inForce;
  if (inForce != mask) umask(*(inForce = mask));
}

void VUserUnix::SetUmask(mode_t mask) {
  who_->umask = mask;
  if (GetImpersonatedUser() == this) PutInForce(mask);
}

bool VUserUnix::ImpersonateRaw() {
  if (!Exists()) {
    VSetLastError(ENOENT);
  } else if (who_->account->Impersonate()) {
    PutInForce(who_->umask.value_or(GetServerConfig()->DefaultUmask));
    return true;
  }
  LogWithAccountName(topic::kConnection,
                     MakeSessionMessage(*this, msg::ImpersonationFailed, ErrorText()));
  return false;
}

bool VUserUnix::RevertRaw() {
  if (UnixAccount::Revert()) {
    PutInForce(kOwnUmask);
    return true;
  }
  LogWithAccountName(topic::kConnection, MakeSessionMessage(*this, msg::RevertFailed, ErrorText()));
  return false;
}

// Becomes the user for good, in a forked child that is about to run the user's program. Other
// threads may have held locks at the fork, so this looks nothing up and logs nothing. Only PAM may;
// a child that hangs there is killed (ChildProgram.h). Returns 0, or the message of the step that
// has failed, with the cause in the last error: the process must then end.
uint32_t VUserUnix::TakeOnIdentity() {
  if (!ImposeUserLimits()) return msg::BecomeUserFailed;
  const UnixAccount& account = *who_->account;
  const bool isOther = getuid() != account.uid || geteuid() != account.uid;
  if (isOther) {
    if (setgroups(account.groups.size(), account.groups.data()) != 0 || setgid(account.gid) != 0) {
      return msg::BecomeUserFailed;
    }
    if (who_->pam) who_->pam->SetCredentials(PAM_ESTABLISH_CRED);
  }
  const auto& [home, isChrooted, mask] = *who_->programSettings;
  if (isChrooted && !(OpenJail() && who_->jail.Enter())) return msg::RootNotChanged;
  if (isOther && setuid(account.uid) != 0) return msg::BecomeUserFailed;
  umask(mask);
  return 0;
}

bool VUserUnix::OpenJail() {
  return who_->jail.IsOpen() || who_->jail.Open(who_->programSettings->home.c_str());
}

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <system_error>

#include "CommonCrypto/AccountNames.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ServerConfig.h"
#include "config/accounts/LoginShell.h"
#include "config/accounts/UserDatabaseFile.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/ServerMessages.h"
#include "server/interfaces/UserLimits.h"
#include "server/users/LoginWatchdog.h"
#include "server/users/UmaskProbe.h"
#include "server/users/UserLocale.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"

static const char* nologinFile = "/etc/nologin";

void SetNologinFileForTests(const char* path) {
  nologinFile = path;
}

// The administrator creates the first file. systemd creates the second while the machine starts or
// shuts down.
static bool AreLoginsDisabled() {
  return access(nologinFile, F_OK) == 0 || access("/run/nologin", F_OK) == 0;
}

void VUserUnix::SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey> key) {
  who_->key = std::move(key);
}

// ---- Passwords and PAM. ----

bool VUserUnix::Authenticate(const VString& password, const wchar_t* service) {
  if (GetServerConfig()->DisallowBlankPasswords && password.IsEmpty()) return false;
  const LoginWatchdog watchdog;
  if (!IsInternalUser()) return CheckPassword(password, service);
  if (IsInternalPassword(password)) return true;
  Log(topic::kAuthentication, VReportMessageParams(msg::InternalPasswordNotValid));
  DelayRefusal(service);
  return false;
}

// Lets PAM refuse a name that no account has. That takes as long as PAM's rules say, and modules
// that count failures count none for the user.
void VUserUnix::DelayRefusal(const wchar_t* service) {
  const LoginWatchdog watchdog;
  PamSession pam;
  if (StartDecoyPam(pam, service)) pam.Authenticate();
}

bool VUserUnix::StartDecoyPam(PamSession& pam, const wchar_t* service) const {
  std::string unknownName;
  VFileNameToNative(JoinAccountName(UserDatabase::kDomain, GetUserName()), unknownName);
  return pam.Start(VString(service), unknownName.c_str(), clientHost_) == PAM_SUCCESS;
}

bool VUserUnix::IsInternalPassword(const VString& password) const {
  if (GetServerConfig()->DisallowBlankPasswords && password.IsEmpty()) return false;
  // A password that doesn't decode would lose characters, and could then equal the right one.
  const VUnicodeString text(password);
  return VString(text) == password && who_->internal->VerifyPassword(text);
}

bool VUserUnix::CheckPassword(const VString& password, const wchar_t* service) {
  VReportMessageParams error;
  if (PamSession* const pam = StartPam(service, error)) {
    bool wasAsked = false;
    pam->SetConversation([&](int count, const pam_message** messages, pam_response** responses) {
      wasAsked = true;
      return AnswerPassword(password, count, messages, responses);
    });
    const bool isAccepted = pam->SetRemoteHost(clientHost_) && pam->Authenticate() == PAM_SUCCESS;
    pam->SetConversation({});
    // If PAM hasn't asked for the password, nobody has checked it.
    if (isAccepted) return wasAsked || password.IsEmpty();
    error = pam->GetLastError();
  }
  LogWithAccountName(topic::kAuthentication, MakeSessionMessage(*this, msg::SessionError,
                                                                error.GetSingleLineTextTrimmed()));
  return false;
}

// Skips PAM's texts, and gives the password to each question whose answer isn't shown. Fails if PAM
// asks for something else, or several things at once.
int VUserUnix::AnswerPassword(const VString& password, int count, const pam_message** messages,
                              pam_response** responses) {
  if (count != 1 || messages[0]->msg_style == PAM_PROMPT_ECHO_ON) {
    LogWithAccountName(topic::kAuthentication, VReportMessageParams(msg::PamAsksTooMuch));
    return PAM_CONV_ERR;
  }
  const bool isQuestion = messages[0]->msg_style == PAM_PROMPT_ECHO_OFF;
  auto* const answer = static_cast<pam_response*>(calloc(1, sizeof(pam_response)));
  if (!answer) return PAM_CONV_ERR;
  answer->resp = strdup(isQuestion ? password.c_str() : "");
  *responses = answer;
  return PAM_SUCCESS;
}

PamSession* VUserUnix::StartPam(const wchar_t* service, IReportMessageParams& report) {
  const VString serviceName(service);
  std::string account;
  VFileNameToNative(GetAccountName(), account);
  if (who_->pam && who_->pam->IsFor(serviceName, account.c_str())) return who_->pam.get();

  EndPam();
  auto pam = std::make_unique<PamSession>();
  if (pam->Start(serviceName, account.c_str(), clientHost_) != PAM_SUCCESS) {
    report.CopyFrom(&pam->GetLastError());
    return nullptr;
  }
  who_->pam = std::move(pam);
  return who_->pam.get();
}

void VUserUnix::EndPam() {
  if (who_->pam) {
    const LoginWatchdog watchdog;
    who_->pam.reset();
  }
  if (who_->programSettings) ForgetUserLimits();
}

int VUserUnix::CheckPamAccount(const wchar_t* service, IReportMessageParams& report) {
  who_->pamMessage.Empty();
  int result = PAM_ABORT;  // if PAM doesn't start
  if (PamSession* const pam = StartPam(service, report)) {
    // pam_acct_mgmt needs root.
    if (pam->IsAccountChecked() || !GetServer()->IsRunningAsRoot()) return PAM_SUCCESS;
    result = pam->AccountManagement();
    who_->pamMessage = pam->GetLastMessage();
    if (result == PAM_SUCCESS) return result;
    report.CopyFrom(&pam->GetLastError());
  }
  Log(topic::kAuthentication,
      MakeSessionMessage(*this, msg::SessionError, report.GetSingleLineTextTrimmed()));
  return result;
}

// PAM modules such as pam_group may add groups to the process. They count for access to files,
// but not in access lists. Internal users don't get them, as they share one account.
void VUserUnix::EstablishCredentials() {
  UnixAccount& account = *who_->account;
  const bool hasGroups = process_groups::Set(account.gid, account.groups);
  GetPamSession()->EstablishCredentials();
  if (hasGroups && !IsInternalUser()) account.groupsForFiles = process_groups::GetInForce();
  process_groups::RestoreOwn();
}

// The umask that the daemon was started with. It is read before `main` sets another.
static const mode_t umaskAtStart = [] {
  const mode_t mask = umask(077);
  umask(mask);
  return mask;
}();

mode_t VUserUnix::OpenPamSession(const IClientSession& session) {
  // pam_systemd, which only the rules for SSH have, runs the services that a user has put into the
  // home. Internal users must not start any, as they share one account; chrooted users would get
  // out of the home; and some users may run no programs. For all these, PAM's rules for FTPS are
  // used.
  const bool mayRunUnits =
      !IsInternalUser() && !who_->programSettings->isChrooted &&
      (session.HasRight(access_type::kShell) || session.HasRight(access_type::kRemoteExecution));
  // pam_mkhomedir, too, is usually in the rules for SSH alone. A home that it is to make holds no
  // units yet.
  const bool lacksHome = !IsInternalUser() &&
                         access(who_->programSettings->home.c_str(), F_OK) != 0 && errno == ENOENT;
  const bool isForSsh = GetPamSession()->GetService() == VString(pam_service::kSsh);
  VReportMessageParams failure;
  if ((lacksHome || (isForSsh && !mayRunUnits)) &&
      !StartPam(lacksHome ? pam_service::kSsh : pam_service::kFtps, failure)) {
    LogWithAccountName(
        topic::kAuthentication,
        MakeSessionMessage(*this, msg::SessionError, failure.GetSingleLineTextTrimmed()));
    return umaskAtStart;
  }
  PamSession* const pam = GetPamSession();
  EstablishCredentials();
  // pam_mkhomedir creates the missing folders above a home with this umask, and other users must be
  // able to enter them.
  const mode_t ownUmask = umask(umaskAtStart);
  RecordUserLimits([pam] { pam->OpenSession(); });
  const mode_t usersUmask = umask(ownUmask);
  if (!pam->IsOpen()) {
    LogWithAccountName(
        topic::kAuthentication,
        MakeSessionMessage(*this, msg::PamSessionNotOpened, L"OpenSession or GetEnvironment",
                           pam->GetLastError().GetSingleLineTextTrimmed()));
  }
  return usersUmask;
}

// ---- The checks of a log-in. ----

bool VUserUnix::CheckRootLogin(IClientSession& session, IReportMessageParams& report) {
  if (!GetServerConfig()->DenyRoot || !IsRoot()) return true;
  report.Reset(msg::RootAccessDenied);
  Log(topic::kAuthentication,
      MakeSessionMessage(*this, msg::RootLogonRefused, session.GetClientAddressText()));
  LogAuditNotSupported();
  return false;
}

bool VUserUnix::CheckLoginRight(const IClientSession& session) const {
  if (session.HasRight(access_type::kLogin)) return true;
  Log(topic::kAuthentication, MakeSessionMessage(*this, msg::LogonNotAllowed, GetDisplayName()));
  LogAuditNotSupported();
  return false;
}

AccountOutcome VUserUnix::LogIn(IClientSession& session, bool partial, const char* method,
                                const wchar_t* service, IReportMessageParams& report) {
  report.Reset(0);
  // The client's address may have been banned while this password was checked. The answer is then
  // that to a wrong password.
  if (session.IsClientBanned()) return AccountOutcome::AccessDenied;
  const VUnicodeString name = GetDisplayName();
  if (partial) {
    const auto accepted = MakeSessionMessage(*this, msg::FurtherAuthenticationNeeded, method, name);
    report.CopyFrom(&accepted);
    Log(topic::kAuthentication, accepted);
    LogAuditNotSupported();
    return AccountOutcome::FurtherAuthenticationNeeded;
  }
  const auto failUnknown = [&] {
    report.Reset(msg::UnknownUserError);
    return AccountOutcome::NotFound;
  };
  // For reasons that are not the client's fault: the log-in doesn't count as a failed one.
  const auto failForNow = [&] {
    report.Reset(msg::LoginsDisabled);
    return AccountOutcome::LoginsDisabled;
  };
  const LoginWatchdog watchdog;
  if (!Exists()) {
    if (who_->isLookedUp) LookUpAccount(/*reportMissing=*/true);  // logs why the account is missing
    // Internal users all work as one account, which the administrator has to provide.
    return IsInternalUser() ? failForNow() : failUnknown();
  }
  // The rules may have changed while PAM waited for an answer.
  if (!IsAdmitted()) {
    LogAuthenticationRejected(session, method);
    return AccountOutcome::AccessDenied;
  }
  if (!CheckRootLogin(session, report)) return AccountOutcome::RootDenied;
  if (const int result = CheckPamAccount(service, report); result != PAM_SUCCESS) {
    return IsPamFault(result) ? failForNow() : AccountOutcome::PamFailure;
  }
  if (!IsRoot() && !session.IsLoginAdopted() && AreLoginsDisabled()) {
    Log(topic::kAuthentication, MakeSessionMessage(*this, msg::LogonRefusedByNologin, name));
    LogAuditNotSupported();
    return failForNow();
  }
  // The account may have changed since SetUserName, also by PAM's modules.
  if (!LookUpAccount(/*reportMissing=*/true)) return failUnknown();
  if (!CheckLoginRight(session)) return AccountOutcome::AccessDenied;
  return BuildEnvironment(session) ? AccountOutcome::Allowed : failForNow();
}

void VUserUnix::SettleUmask(const IClientSession& session, std::optional<mode_t> known) {
  if (!who_->umask) who_->umask = known ? *known : AskShellForUmask(session);
  VReportMessageParams message = MakeSessionMessage(*this, msg::UmaskInUse, GetUserName());
  message.AddFormattedInsert(L"%1!03o!", *who_->umask);
  LogForUser(*this, GetUserName(), topic::kDebug, message);
}

mode_t VUserUnix::AskShellForUmask(const IClientSession& session) {
  const mode_t usual = GetServerConfig()->DefaultUmask;
  if (!who_->programSettings || !MayRunPrograms()) return usual;
  const bool hasShell = !IsNoShell(who_->account->shell.c_str());
  return ProbeUmask(*this, session, hasShell ? who_->programSettings->umask : usual);
}

void VUserUnix::LogOff() {
  EndPam();
  RestoreEnvironment();
  if (who_->isEnvironmentBuilt) SetUserLocale(L"");
  who_->isLookedUp = false;  // so SetUserName begins anew, also with the same name
  who_->isEnvironmentBuilt = false;
  who_->programSettings.reset();
  who_->jail.Close();
  who_->umask.reset();
  who_->key.reset();
}

void VUserUnix::LogAuthenticationRejected(IClientSession& session, const char* method) {
  LogForSession(session, topic::kAuthentication, msg::AuthenticationRejected, method,
                GetDisplayName(), session.GetClientAddressText());
}

// Linux has no BSM auditing. The log says so where a refusal or a partial success would be
// recorded.
void VUserUnix::LogAuditNotSupported() const {
  if (!GetServerConfig()->EnableBSMAuditLogging) return;
  VReportMessageParams message = MakeSessionMessage(*this, msg::AuditFailed);
  message.AddMessageInsert(msg::AuditNotSupported);
  Log(topic::kDebug, message);
}

// ---- The user's environment. ----

void VUserUnix::SetEnvironmentValue(const char* name, const VString& value) {
  who_->environment[name] = value;
}

bool VUserUnix::BuildEnvironment(const IClientSession& session) {
  std::string home;
  VFileNameToNative(GetHomeDirectory(/*create=*/true), home);
  who_->programSettings = {home.c_str(), IsChrooted(*session.GetConfig()), umaskAtStart};

  const VString name(GetDisplayName());
  for (const char* const variable : {"USER", "LOGNAME", "LOGIN"}) {
    SetEnvironmentValue(variable, name);
  }
  SetEnvironmentValue("HOME", home.c_str());
  SetEnvironmentValue("SHELL", who_->account->shell);
  SetEnvironmentValue("PATH", "/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin");
  if (const char* const zone = getenv("TZ")) SetEnvironmentValue("TZ", zone);

  who_->programSettings->umask = OpenPamSession(session);  // may create the home
  if (!GetPamSession() || !GetPamSession()->IsOpen()) return false;
  try {
    who_->rc.Load(*this);
  } catch (const std::system_error&) {  // the process can't work as the user
    return false;
  }
  who_->umask = who_->rc.GetUmask();
  if (who_->umask) who_->programSettings->umask = *who_->umask;
  SetUserLocale(who_->rc.GetLang());
  ExportEnvironment();
  who_->isEnvironmentBuilt = true;
  return true;
}

// Puts the user's variables into the environment of this process, which the commands of triggers
// inherit.
void VUserUnix::ExportEnvironment() {
  RestoreEnvironment();
  for (const auto& [variable, value] : who_->environment) {
    // The commands run as root. With the user's HOME they would read settings and load libraries
    // that the user has put there, with KRB5CCNAME they would act in the user's name, and with
    // SHELL programs such as flock(1) would run the user's shell.
    if (variable == "HOME" || variable == "KRB5CCNAME" || variable == "SHELL") continue;
    const char* const before = getenv(variable.c_str());
    who_->replacedVariables.emplace_back(variable,
                                         before ? std::optional<VString>(before) : std::nullopt);
    setenv(variable.c_str(), value.c_str(), /*overwrite=*/1);
  }
}

void VUserUnix::RestoreEnvironment() {
  for (const auto& [variable, before] : std::exchange(who_->replacedVariables, {})) {
    if (before) {
      setenv(variable.c_str(), before->c_str(), /*overwrite=*/1);
    } else {
      unsetenv(variable.c_str());
    }
  }
}

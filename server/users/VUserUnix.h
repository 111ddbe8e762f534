#pragma once

#include <sys/stat.h>

#include <array>

#include "config/accounts/UserDatabaseEntity.h"
#include "server/interfaces/IUser.h"
#include "server/users/Jail.h"
#include "server/users/PamSession.h"
#include "server/users/TervoxRc.h"
#include "server/users/UnixAccount.h"
#include "ssh/keys/PublicKey.h"

struct ChildReport;

// The user object of a session.
UserPointer CreateUser(uint32_t sessionId);

class VUserUnix final : public VUnknown<IUser>, private IUserInfo {
 public:
  explicit VUserUnix(uint32_t sessionId) : sessionId_(sessionId) {}

  uint32_t GetSessionId() const override { return sessionId_; }
  void SetSessionId(uint32_t number) override { sessionId_ = number; }

  // Identity.
  UserNameOutcome SetUserName(const VUnicodeString& name, bool checkDeniedUsers) override;
  bool IsStillAdmitted() const override;
  bool Exists() const override { return who_->account.has_value(); }
  bool IsInternalUser() const override { return who_->internal.has_value(); }
  VUnicodeString GetUserName() const override;
  VUnicodeString GetDisplayName() const override;
  VUnicodeString GetAccountName() const override;
  uid_t GetUid() const override { return Exists() ? who_->account->uid : kNoId; }
  gid_t GetGid() const override { return Exists() ? who_->account->gid : kNoId; }
  VUnicodeString GetHomeDirectory(bool create) override;
  VUnicodeString GetShell() const override;
  std::optional<mode_t> GetUmask() const override { return who_->umask; }
  void SetUmask(mode_t mask) override;
  void SetClientHost(const VString& host) override { clientHost_ = host; }

  // Logging in.
  bool CheckRootLogin(IClientSession& session, IReportMessageParams& report) override;
  bool Authenticate(const VString& password, const wchar_t* service) override;
  void DelayRefusal(const wchar_t* service) override;
  bool StartDecoyPam(PamSession& pam, const wchar_t* service) const override;
  bool IsInternalPassword(const VString& password) const override;
  bool CheckLoginRight(const IClientSession& session) const override;
  AccountOutcome LogIn(IClientSession& session, bool partial, const char* method,
                       const wchar_t* service, IReportMessageParams& report) override;
  void SettleUmask(const IClientSession& session, std::optional<mode_t> known) override;
  void LogOff() override;
  void LogAuthenticationRejected(IClientSession& session, const char* method) override;
  PamSession* StartPam(const wchar_t* service, IReportMessageParams& report) override;
  PamSession* GetPamSession() const override { return who_->pam.get(); }
  void EndPam() override;
  const VString& GetPamMessage() const override { return who_->pamMessage; }
  void SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey> key) override;
  const SSH2::PublicKey* GetAuthenticatedKey() const override { return who_->key.get(); }

  // Rights.
  bool CheckAccess(const AccessControlList& list, uint32_t rights) const override;
  bool HasDirectGrant(const AccessControlList& list, uint32_t rights) const override;
  VUnicodeString FindSubconfiguration(const KovelConfig& config) const override;
  bool IsInUserOrGroupList(const VStringArray& users, const VStringArray& groups) const override;
  bool IsRestrictedToHome(const KovelConfig& config) const override;

  // Programs.
  const EnvironmentTable& GetEnvironment() const override { return who_->environment; }
  void SetEnvironmentValue(const char* name, const VString& value) override;
  bool StartProcess(ProcessPipes& pipes, const VString& program,
                    const std::vector<VString>& arguments,
                    const EnvironmentTable& environment) override;

  bool ImpersonateRaw() override;
  bool RevertRaw() override;

 private:
  static constexpr uint32_t kNoId = UINT32_MAX;

  // How the user's programs are started.
  struct ProgramSettings {
    VString home;
    bool isChrooted;  // the home is their root folder
    mode_t umask;
  };

  // All state that depends on the user name. SetUserName replaces it as a whole.
  struct Identity {
    VUnicodeString givenName;  // as the client sent it
    // The account's own name, as LDAP may know one account by several. Without an account, the
    // given name, cut for the log.
    VUnicodeString name;
    bool isLookedUp = false;
    std::array<struct stat, 3> systemFiles = {};  // /etc/passwd, shadow and group at the look-up
    VFileTime lastAdmitted = 0;
    std::optional<UserDatabaseUser> internal;
    std::optional<UnixAccount> account;
    std::unique_ptr<PamSession> pam;
    VString pamMessage;
    std::unique_ptr<SSH2::PublicKey> key;
    TervoxRc rc;
    std::optional<mode_t> umask;  // for the user's files
    EnvironmentTable environment;
    bool isEnvironmentBuilt = false;
    // The process's own values of the variables that ExportEnvironment has set; no value if a
    // variable wasn't set.
    std::vector<std::pair<VString, std::optional<VString>>> replacedVariables;
    std::optional<ProgramSettings> programSettings;  // set by LogIn
    Jail jail;  // open once a chrooted user has started a program
  };

  // IUserInfo
  bool MatchesUser(const VString& name) const override { return who_->account->name == name; }
  bool MatchesGroup(gid_t gid) const override { return who_->account->IsMemberOf(gid); }
  bool MatchesIdentifier(const VSecurityIdentifier& identifier) const override;

  bool IsRoot() const { return Exists() && who_->account->uid == 0; }
  void ReplaceIdentity(const VUnicodeString& name);
  bool IsAdmitted() const;      // IsEntryCurrent and not IsDenied, once both files are reread
  bool IsDenied() const;        // by the deny-users file; logs the refusal
  bool IsEntryCurrent() const;  // the internal database has the same entry as at the look-up
  void LookUp();
  bool LookUpAccount(bool reportMissing);
  bool CreateHome(const VUnicodeString& home);

  bool CheckPassword(const VString& password, const wchar_t* service);
  int AnswerPassword(const VString& password, int count, const pam_message** messages,
                     pam_response** responses);
  // Returns PAM's result.
  int CheckPamAccount(const wchar_t* service, IReportMessageParams& report);
  bool BuildEnvironment(const IClientSession& session);
  void ExportEnvironment();
  void RestoreEnvironment();
  void EstablishCredentials();
  mode_t OpenPamSession(const IClientSession& session);  // returns the umask that PAM's modules set
  mode_t AskShellForUmask(const IClientSession& session);
  void LogAuditNotSupported() const;

  uint32_t TakeOnIdentity();
  bool OpenJail();
  bool MayRunPrograms() const;
  VReportMessageParams DescribeReport(const ChildReport& report, const VString& program,
                                      const VString& home) const;

  // The log's column of users gets the display name, or the Unix account's name.
  void Log(int32_t topic, const VReportMessageParams& message) const;
  void LogWithAccountName(int32_t topic, const VReportMessageParams& message) const;

  uint32_t sessionId_;
  VString clientHost_;
  std::unique_ptr<Identity> who_ = std::make_unique<Identity>();
};

// Names a file to look for instead of /etc/nologin. While it exists, only root may log in.
void SetNologinFileForTests(const char* path);

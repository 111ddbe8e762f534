#pragma once

#include <memory>
#include <optional>

#include "Library/VUtils/system/EnvironmentBlock.h"
#include "Library/VUtils/text/VStringArray.h"
#include "config/accounts/AccessControlList.h"
#include "server/interfaces/IHasSessionId.h"

class IClientSession;
class KovelConfig;
class PamSession;
struct ProcessPipes;

namespace SSH2 {
class PublicKey;
}

enum class UserNameOutcome { Same, New, Refused };  // Refused: by the file of denied users

enum class AccountOutcome {  // of IUser::LogIn
  Allowed,
  FurtherAuthenticationNeeded,
  NotFound,  // the account or its groups can't be found
  RootDenied,
  PamFailure,
  LoginsDisabled,  // temporarily: by /etc/nologin, or by a fault of the server
  AccessDenied,
};

// The user of a session: a Unix account, or a user of the internal database, who works under one
// configured Unix account. Over SSH, the client may name another user until the log-in has
// succeeded. Over FTPS and HTTPS, each log-in gets a new object. Used on the event loop's thread,
// and during a keyboard-interactive log-in also on PAM's.
class IUser : public IHasSessionId {
 public:
  virtual void SetSessionId(uint32_t number) = 0;

  // ---- Identity. ----
  // A new name discards all state of the previous one: internal user, PAM session and key. After a
  // refused name, Exists is false.
  virtual UserNameOutcome SetUserName(const VUnicodeString& name, bool checkDeniedUsers) = 0;
  // False if the user must log in again: the internal database or the file of denied users has
  // changed for this user or, for a Unix account, /etc/passwd, /etc/shadow or /etc/group has
  // changed at all. The answer may be a second old.
  virtual bool IsStillAdmitted() const = 0;
  virtual bool Exists() const = 0;
  virtual bool IsInternalUser() const = 0;
  virtual VUnicodeString GetUserName() const = 0;  // «bob»
  // For logs and programs: «bob», or «<internal>\bob» if that is an internal user.
  virtual VUnicodeString GetDisplayName() const = 0;
  virtual VUnicodeString GetAccountName() const = 0;  // of the Unix account
  virtual uid_t GetUid() const = 0;
  virtual gid_t GetGid() const = 0;
  // With `create`, an internal user's missing home directory is created.
  virtual VUnicodeString GetHomeDirectory(bool create) = 0;
  virtual VUnicodeString GetShell() const = 0;
  virtual std::optional<mode_t> GetUmask() const = 0;  // for new files; no value until it is known
  virtual void SetUmask(mode_t mask) = 0;
  virtual void SetClientHost(const VString& host) = 0;  // as PAM modules see it

  // ---- Logging in. ----
  // False if "Deny Root" refuses the user, which is logged and returned in `report`.
  virtual bool CheckRootLogin(IClientSession& session, IReportMessageParams& report) = 0;
  // Whether PAM or the internal database accepts the password.
  virtual bool Authenticate(const VString& password, const wchar_t* service) = 0;
  // Waits as long as PAM takes to refuse a wrong password. Called before a refusal that has another
  // reason: a quick answer would tell the client that the password was right.
  virtual void DelayRefusal(const wchar_t* service) = 0;
  // Starts PAM for a name that no account has. PAM doesn't know internal users, but their clients
  // must get the same questions as others, and wait as long for a refusal.
  virtual bool StartDecoyPam(PamSession& pam, const wchar_t* service) const = 0;
  virtual bool IsInternalPassword(const VString& password) const = 0;  // the internal user's own
  // Whether "Access Control" lets the user log in. If not, logs that.
  virtual bool CheckLoginRight(const IClientSession& session) const = 0;
  // Called once the user has been authenticated by `method`. Checks whether the account may be
  // used, opens the PAM session, and builds the environment. With `partial`, the client must pass
  // further methods first, so only a ban of its address is checked. Logs a refusal, and returns its
  // reason in `report`, except for AccessDenied.
  virtual AccountOutcome LogIn(IClientSession& session, bool partial, const char* method,
                               const wchar_t* service, IReportMessageParams& report) = 0;
  // Finds the umask for the user's new files: that of .tervoxrc, else one that is `known` from an
  // earlier log-in, else that of the login shell, which is run to print it (see UmaskProbe.h).
  virtual void SettleUmask(const IClientSession& session, std::optional<mode_t> known) = 0;
  // Undoes LogIn: closes the PAM session, restores the process's environment and forgets the user's
  // locale. The names stay, for log lines.
  virtual void LogOff() = 0;
  virtual void LogAuthenticationRejected(IClientSession& session, const char* method) = 0;

  // The account's PAM transaction for this service, started on first use. If PAM doesn't start,
  // null with the reason in `report`.
  virtual PamSession* StartPam(const wchar_t* service, IReportMessageParams& report) = 0;
  virtual PamSession* GetPamSession() const = 0;
  virtual void EndPam() = 0;
  virtual const VString& GetPamMessage() const = 0;  // PAM's last text about the account

  // The public key that authenticated the user.
  virtual void SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey> key) = 0;
  virtual const SSH2::PublicKey* GetAuthenticatedKey() const = 0;

  // ---- Rights. ----
  // For "Access Control" and "SFTP Command Control", call HasRight and MayUseSftpCommand of the
  // session instead: they ask the lists of both configurations.
  virtual bool CheckAccess(const AccessControlList& list, uint32_t rights) const = 0;
  // Whether one entry that names this user or "*", not a group, grants all of `rights`.
  virtual bool HasDirectGrant(const AccessControlList& list, uint32_t rights) const = 0;
  virtual VUnicodeString FindSubconfiguration(const KovelConfig& config) const = 0;
  virtual bool IsInUserOrGroupList(const VStringArray& users, const VStringArray& groups) const = 0;
  // These two are true if the daemon's configuration or the session's, `config`, says so.
  virtual bool IsRestrictedToHome(const KovelConfig& config) const = 0;  // for file transfers
  bool IsChrooted(const KovelConfig& config) const;  // "Chroot Users" and "Chroot Groups"

  // ---- Programs. ----
  virtual const EnvironmentTable& GetEnvironment() const = 0;
  virtual void SetEnvironmentValue(const char* name, const VString& value) = 0;
  // Starts a program as the user, with setsid, and registers the child with the server; checks no
  // access right. Creates the pipes if they are -1; otherwise they are the program's own ends, such
  // as a terminal. False with the cause in errno.
  virtual bool StartProcess(ProcessPipes& pipes, const VString& program,
                            const std::vector<VString>& arguments,
                            const EnvironmentTable& environment) = 0;

  // ---- For RunAs.cpp alone: the effective identity of the process. ----
  // Switch from the daemon's ids to the user's and back. A failed switch changes nothing.
  virtual bool ImpersonateRaw() = 0;
  virtual bool RevertRaw() = 0;
};

using UserPointer = VUnknownPointer<IUser>;

#pragma once

#include <memory>

#include "Library/VUtils/system/EnvironmentBlock.h"
#include "Library/VUtils/text/VStringArray.h"
#include "config/accounts/AccessControlList.h"
#include "server/interfaces/IInsertSessionId.h"

class IClientSession;
class KovelConfig;
class PamSession;
class TervoxRc;
struct ProcessPipes;

namespace SSH2 {
class PublicKey;
}

enum class UserNameOutcome { Same, New, Refused };  // Refused: by the file of denied users

enum class LogonOutcome {
  Allowed,
  FurtherAuthenticationNeeded,
  UnknownError,  // the account can't be used
  RootDenied,
  PamFailure,
  LoginsDisabled,
  AccessDenied,
};

// Whoever logs in to a session: an account of the system, or a user of the internal database, who
// works under one configured account. A session has one such object, and the client may name
// another user until he is logged in. Used on the thread of the event loop.
class IUser : public IInsertSessionId {
 public:
  // ---- Who it is. ----
  // A new name leaves nothing behind of the one before: no internal user, no PAM session, no
  // password and no key. After a refused one there is no account.
  virtual UserNameOutcome SetUserName(const VUnicodeString& name, bool checkDeniedUsers) = 0;
  virtual bool Exists() const = 0;
  virtual bool IsInternalUser() const = 0;
  virtual bool IsRoot() const = 0;
  virtual VUnicodeString GetUserName() const = 0;     // «bob»
  virtual VUnicodeString GetDisplayName() const = 0;  // «<internal>\bob»; for logs and programs
  virtual VUnicodeString GetAccountName() const = 0;  // of the system's account
  virtual uid_t GetUid() const = 0;
  virtual gid_t GetGid() const = 0;
  virtual bool HasSameUid(const IUser* other) const = 0;
  // An internal user's is made when it is missing, if `create` is set.
  virtual VUnicodeString GetHomeDirectory(bool create) = 0;
  virtual VUnicodeString GetShell() const = 0;
  virtual const TervoxRc& GetRcSettings() const = 0;
  virtual void SetClientHost(const VString& host) = 0;  // as PAM modules see it
  virtual const VString& GetClientHost() const = 0;

  // ---- Logging in. ----
  // Refusals are logged; those with a report also put their message there.
  virtual bool CheckRootLogon(IClientSession& session, IReportMessageParams& report) = 0;
  virtual bool Authenticate(const VString& password, const wchar_t* service) = 0;
  // What has to hold after a method succeeded; it ends with the environment in place. `partial`
  // says that other methods must succeed too, `accountChecked` that PAM allowed the account.
  virtual LogonOutcome CheckLogon(IClientSession& session, bool partial, const char* method,
                                  const wchar_t* service, bool accountChecked,
                                  IReportMessageParams& report) = 0;
  virtual void LogAuthenticationRejected(IClientSession& session, const char* method) = 0;
  virtual void AuditAuthenticationEvent(IClientSession& session) = 0;
  virtual void AuditLogout(IClientSession& session) = 0;

  // The account's PAM session for this service, begun when there is none. Null with the reason in
  // `report`.
  virtual PamSession* StartPam(const wchar_t* service, IReportMessageParams& report) = 0;
  virtual PamSession* GetPamSession() const = 0;
  virtual void EndPam() = 0;
  virtual const VString& GetPamMessage() const = 0;  // about the account, such as a warning
  virtual void SetPamMessage(const VString& message) = 0;

  // The key that opened the account.
  virtual void SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey> key) = 0;
  virtual const SSH2::PublicKey* GetAuthenticatedKey() const = 0;

  // ---- Rights. ----
  virtual bool CheckAccess(const AccessControlList& list, uint32_t rights) const = 0;
  // No entry for the user himself, or for everybody, grants them all.
  virtual bool LacksDirectGrant(const AccessControlList& list, uint32_t rights) const = 0;
  virtual VUnicodeString FindSubconfiguration(const KovelConfig& config) const = 0;
  virtual bool IsInUserOrGroupList(const VStringArray& users, const VStringArray& groups) const = 0;
  virtual bool IsRestrictedToHome(const KovelConfig& config) const = 0;
  bool IsConfined() const;  // to his home, as the root of all files: "Chroot Users" and "Groups"

  // ---- Programs. ----
  virtual bool IsEnvironmentBuilt() const = 0;
  virtual const EnvironmentTable& GetEnvironment() const = 0;
  virtual void SetEnvironmentValue(const char* name, const VString& value) = 0;
  // For a child that is about to become the program of a user who is logged in: for good, with a
  // confined user's home as the root of all files. After a failure the child must end.
  virtual bool BecomeUser() = 0;
  // Starts a program in a session of its own, whatever the user's rights, and registers it with the
  // server. Pipes of -1 are created. False with the cause in the last error, which is also the exit
  // status when there is a process nevertheless.
  virtual bool StartProcess(ProcessPipes& pipes, const VString& program,
                            const std::vector<VString>& arguments,
                            const EnvironmentTable& environment) = 0;

  // ---- For RunAsUser and RunAsSelf alone: the effective identity of the process. ----
  // All or nothing, from the daemon's own identity and back to it.
  virtual bool ImpersonateRaw() = 0;
  virtual bool RevertRaw() = 0;
};

using UserPointer = VUnknownPointer<IUser>;

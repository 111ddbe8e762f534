// Logging users in and off, and the limits that come with a user.

#include <unistd.h>

#include <algorithm>
#include <cassert>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/CommonClientSession.h"
#include "server/session/LoginTables.h"
#include "server/session/ProcessTitle.h"
#include "server/session/SessionMessages.h"

// The user gets a new object, as files that the previous user still has open refer to the old one.
bool CommonClientSession::NameUser(const VUnicodeString& name) {
  LogOff();
  user_ = createUser_(number_);
  user_->SetClientHost(host_.name.IsEmpty() ? GetClientAddressText() : host_.name);
  return user_->SetUserName(name, /*checkDeniedUsers=*/true) != UserNameOutcome::Refused &&
         !IsClientBanned();
}

LoginResult CommonClientSession::LogIn(const char* method, const LoginService& service) {
  const LoginResult result = TryToLogIn(method, service);
  if (result.outcome != LoginOutcome::Allowed) LogOff();
  return result;
}

LoginResult CommonClientSession::TryToLogIn(const char* method, const LoginService& service) {
  if (!ApplyUserSubconfiguration()) return {LoginOutcome::BadSubconfiguration};
  VReportMessageParams report;
  switch (user_->LogIn(*this, /*partial=*/false, method, service.pamService, report)) {
    case AccountOutcome::Allowed:
      return {HasRight(service.right) ? LoginOutcome::Allowed : LoginOutcome::ServiceDenied};
    case AccountOutcome::AccessDenied:
      return {LoginOutcome::LoginDenied};
    case AccountOutcome::LoginsDisabled:
      return {LoginOutcome::Unavailable, report};
    case AccountOutcome::NotFound:
      // IUser::LogIn has only logged that the account can't be used, without the client's address.
      user_->LogAuthenticationRejected(*this, method);
      [[fallthrough]];
    default:  // PamFailure, RootDenied
      return {LoginOutcome::AccountRefused, report};
  }
}

LoginOutcome CommonClientSession::FindRefusal(const LoginService& service) {
  if (!ApplyUserSubconfiguration()) return LoginOutcome::BadSubconfiguration;
  VReportMessageParams ignored;  // CheckRootLogin logs the refusal
  if (!user_->CheckRootLogin(*this, ignored) || IsUserBarred()) return LoginOutcome::LoginDenied;
  // An unknown name isn't refused here but by the check of the password, so that the client can't
  // tell it from a known one.
  return user_->Exists() && !HasRight(service.right) ? LoginOutcome::ServiceDenied
                                                     : LoginOutcome::Allowed;
}

LoginResult CommonClientSession::LogInWithPassword(const VUnicodeString& name,
                                                   const VString& password,
                                                   const LoginService& service) {
  if (!NameUser(name)) return {LoginOutcome::NameDenied};
  VReportMessageParams report;
  // If PAM itself fails, the log-in doesn't count as one with a wrong password.
  if (!user_->StartPam(service.pamService, report)) {
    Log(topic::kAuthentication, report);
    LogOff();
    return {LoginOutcome::Unavailable, VReportMessageParams(msg::LoginsDisabled)};
  }
  if (const LoginOutcome refusal = FindRefusal(service); refusal != LoginOutcome::Allowed) {
    user_->DelayRefusal(service.pamService);
    LogOff();
    return {refusal};
  }
  if (!user_->Authenticate(password, service.pamService)) {
    user_->LogAuthenticationRejected(*this, "password");
    LogOff();
    return {LoginOutcome::WrongPassword};
  }
  const LoginResult result = LogIn("password", service);
  if (result.outcome != LoginOutcome::Allowed) user_->DelayRefusal(service.pamService);
  return result;
}

LoginResult CommonClientSession::AdoptLogin(const VUnicodeString& name, std::optional<mode_t> umask,
                                            const LoginService& service) {
  if (!NameUser(name)) return {LoginOutcome::NameDenied};
  isLoginAdopted_ = true;
  const LoginResult result = LogIn("single sign on", service);
  if (umask && result.outcome == LoginOutcome::Allowed) user_->SettleUmask(*this, umask);
  return result;
}

void CommonClientSession::LogOff() {
  assert(!GetImpersonatedUser());  // PAM's session must be closed as the daemon
  UncountUserConnection();
  user_->LogOff();
  DropUserSubconfiguration();
  isLoginAdopted_ = false;
  bandwidth_.Release();
  SetProcessTitle(kNobodysTitle);
  transferredFiles_ = {};
}

// ---- Limits. ----

bool CommonClientSession::CountUserConnection(VReportMessageParams& refusal) {
  constexpr int64_t kNotSet = -1;
  const int64_t ownLimit = GetConfig()->ConnectionLimit;  // 0: the user may not connect at all
  const int64_t commonLimit = GetServerConfig()->MaximumConnectionsPerUser;  // 0: no limit
  if (ownLimit == kNotSet && commonLimit == 0) return true;
  const int64_t limit = std::max<int64_t>(0, ownLimit == kNotSet ? commonLimit : ownLimit);
  isUserCounted_ = GetServer()->GetLoginTables().AddUserConnection(user_->GetUserName(), getpid(),
                                                                   static_cast<uint64_t>(limit));
  if (isUserCounted_) return true;
  refusal = MakeSessionMessage(*this, msg::UserConnectionLimitExceeded, user_->GetDisplayName());
  return false;
}

void CommonClientSession::UncountUserConnection() {
  if (isUserCounted_) GetServer()->GetLoginTables().RemoveUserConnection(getpid());
  isUserCounted_ = false;
}

VUnknownPointer<VThrottleSocket> CommonClientSession::CreateThrottle(ISocket* inner) {
  const uint32_t limit = GetConfig()->BandwidthLimit;
  if (limit == 0) return {};
  if (!bandwidth_) bandwidth_ = MakeObject<VThrottleSocketSink>();
  return MakeObject<VThrottleSocket>(bandwidth_.Get(), inner, GetTimerQueue(), limit);
}

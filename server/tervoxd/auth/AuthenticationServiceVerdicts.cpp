#include <algorithm>

#include "server/session/SessionMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/AuthenticationService.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/tervoxd/auth/AutosavedKeys.h"
#include "server/users/CutForLog.h"
#include "server/users/PamSession.h"
#include "server/users/RefusalTime.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"

using SSH2::DisconnectReason;
using SSH2::SSHPacket;

void AuthenticationService::AuthenticationFailed(Authenticator& method, bool countFailure) {
  if (&method != method_.Get()) return;
  const auto self = VUnknownPointer<AuthenticationService>::Retain(this);
  const VString name = method.GetMethodName();
  CancelMethod();
  if (name != "none") session_->GetUser()->LogAuthenticationRejected(*session_, name.c_str());
  NoteFailure(name);
  Refuse(countFailure);
}

// For these methods, neither a refusal nor its time may tell that a guess was right.
bool AuthenticationService::TakesPassword(const VString& method) {
  return method == "password" || method == "keyboard-interactive";
}

void AuthenticationService::AuthenticationSucceeded(Authenticator& method) {
  if (&method != method_.Get()) return;
  const auto self = VUnknownPointer<AuthenticationService>::Retain(this);
  const VString name = method.GetMethodName();
  const UserPointer user = session_->GetUser();
  const bool isConfigured = session_->ApplyUserSubconfiguration();
  // The user's sub-configuration may have come into force only now, and may allow other methods.
  const bool isMethodAllowed =
      isConfigured && IsMethodAllowed(name, *session_->GetConfig()) && method.IsAllowedFor(*user);
  CancelMethod();
  if (!isConfigured) return DisconnectMisconfigured();
  succeeded_.Add(name);
  proved_.Add(name);
  UpdateContinueList();

  const bool canContinue = !IsPasswordAwaited(*user) || CanContinueWith("password");
  if (isMethodAllowed && canContinue) return LogIn(name, *user);
  user->LogAuthenticationRejected(*session_, name.c_str());
  RefuseAfterSuccess(name, *user);
}

void AuthenticationService::LogIn(const VString& method, IUser& user) {
  VReportMessageParams report;
  switch (user.LogIn(*session_, IsMoreRequired(user), method.c_str(), pam_service::kSsh, report)) {
    case AccountOutcome::Allowed:
      return CompleteLogin(method, user);
    case AccountOutcome::FurtherAuthenticationNeeded:
      return SendFailure(/*partialSuccess=*/true);
    case AccountOutcome::NotFound:
      user.LogAuthenticationRejected(*session_, method.c_str());
      return RefuseAfterSuccess(method, user);
    case AccountOutcome::PamFailure: {
      // A text from PAM, such as that the password has expired, tells the client that the password
      // was right. Without a text, the client must not learn that, so this counts as a wrong
      // password.
      const bool isGuess = TakesPassword(method) && user.GetPamMessage().IsEmpty();
      SendPamMessage(user);
      return RefuseAfterSuccess(method, user, /*countFailure=*/isGuess);
    }
    case AccountOutcome::RootDenied:
      failures_.Record(*session_);
      [[fallthrough]];
    case AccountOutcome::LoginsDisabled:
      return pump_.Disconnect(DisconnectReason::ByApplication, report);
    case AccountOutcome::AccessDenied:
      return TakesPassword(method) ? RefuseAfterSuccess(method, user) : LeaveNothingToTry();
  }
}

bool AuthenticationService::HasSucceeded(const VString& method) const {
  return std::ranges::find(succeeded_, method) != succeeded_.end();
}

bool AuthenticationService::IsMoreRequired(const IUser& user) const {
  const auto config = session_->GetConfig();
  return IsPasswordAwaited(user) || std::ranges::any_of(config->AuthenticationsRequired.GetValue(),
                                                        [this](const VUnicodeString& name) {
                                                          return !HasSucceeded(VString(name));
                                                        });
}

bool AuthenticationService::IsKeyAwaited() const {
  return std::ranges::any_of(session_->GetConfig()->AuthenticationsRequired.GetValue(),
                             [this](const VUnicodeString& required) {
                               const VString name(required);
                               return !TakesPassword(name) &&
                                      std::ranges::find(proved_, name) == proved_.end();
                             });
}

bool AuthenticationService::IsStillRequired(const VString& method) const {
  if (method == "password" && IsPasswordAwaited(*session_->GetUser())) return true;
  // If the required password has failed, it may have expired. By keyboard-interactive the user can
  // change it.
  const bool mayChangePassword = method == "keyboard-interactive" && hasPasswordFailed_;
  if (mayChangePassword && IsStillRequired("password")) return true;
  const auto config = session_->GetConfig();
  return !HasSucceeded(method) &&
         std::ranges::any_of(config->AuthenticationsRequired.GetValue(),
                             [&](const VUnicodeString& name) { return VString(name) == method; });
}

bool AuthenticationService::IsPasswordAwaited(const IUser& user) const {
  return IsKeyToBeSaved(user.GetAuthenticatedKey()) && !HasSucceeded("password");
}

// The method has succeeded, but the user may not log in. The client may try the method again.
void AuthenticationService::RefuseAfterSuccess(const VString& method, IUser& user,
                                               bool countFailure) {
  succeeded_.RemoveAt(succeeded_.GetCount() - 1);
  if (method == "publickey") user.SetAuthenticatedKey(nullptr);
  if (TakesPassword(method)) user.DelayRefusal(pam_service::kSsh);
  NoteFailure(method);
  Refuse(countFailure);
}

void AuthenticationService::NoteFailure(const VString& method) {
  if (method == "password") hasPasswordFailed_ = true;
  UpdateContinueList();
}

// Tells the client that its method has succeeded, but that no other is left to complete the log-in.
void AuthenticationService::LeaveNothingToTry() {
  continueList_.RemoveAll();
  SendFailure(/*partialSuccess=*/true);
}

// ---- After the last required method. ----

namespace {

// Starts the compression that is delayed until SSH_MSG_USERAUTH_SUCCESS has been sent.
class CompressionStarter final : public VUnknown<SSH2::IPacketSender> {
 public:
  explicit CompressionStarter(SSH2::IPacketPump& pump) : pump_(pump) {}
  void OnPacketSent(SSHPacket*, uint64_t) override { pump_.StartDelayedCompression(); }

 private:
  SSH2::IPacketPump& pump_;
};

}  // namespace

// Sends PAM's text about the account, such as that the password is about to expire. It goes out as
// a banner, because sessions without a shell have no other place for it.
void AuthenticationService::SendPamMessage(const IUser& user) {
  if (const VUnicodeString about(user.GetPamMessage()); !about.IsEmpty()) SendBanner(about + L"\n");
}

void AuthenticationService::CompleteLogin(const VString& method, IUser& user) {
  const bool isToBeSaved = IsKeyToBeSaved(user.GetAuthenticatedKey());
  if (isToBeSaved && !SaveAuthenticatedKey(*session_, user)) return LeaveNothingToTry();
  session_->RecordLoginSuccess(method.c_str());
  SendPamMessage(user);

  // Keeps the transport: SetService tells the session of the log-in, and the session may then close
  // the connection.
  const auto transport = SSH2::TransportPointer::Retain(&pump_.GetTransport());
  pump_.SetService(MakeObject<SSH2::ConnectionService>(pump_).Get());
  const auto success = SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_SUCCESS);
  success->SetSender(MakeObject<CompressionStarter>(pump_).Get(), 0);
  pump_.SendPacket(success);
}

// ---- Refusals. ----

void AuthenticationService::Refuse(bool countFailure) {
  // Refusing a key takes longer if the user has keys to compare it with. To hide that, every
  // refusal takes longer than the comparison.
  constexpr uint64_t kLongerThanSearch = 5 * kFileTimeMillisecond;
  refusal_time::Await(/*delay=*/0, kLongerThanSearch);
  if (countFailure && failures_.Record(*session_)) return DisconnectAfterFailures();
  SendFailure(/*partialSuccess=*/false);
}

// The client no longer waits for the method's verdict. If the method was checking a secret, that
// counts as a failure.
bool AuthenticationService::CancelAndCountGuess() {
  const AuthenticatorPointer method = method_;
  CancelMethod();
  if (!method || !method->HasTakenGuess()) return false;
  session_->GetUser()->LogAuthenticationRejected(*session_, method->GetMethodName());
  return failures_.Record(*session_);
}

void AuthenticationService::DisconnectAfterFailures() {
  // The name as the client has sent it: the account's own spelling would tell that the account
  // exists.
  pump_.Disconnect(DisconnectReason::NoMoreAuthMethods,
                   VReportMessageParams(msg::TooManyRetries).With(CutForLog(userName_)));
}

void AuthenticationService::DisconnectMisconfigured() {
  pump_.Disconnect(DisconnectReason::ByApplication, VReportMessageParams(msg::ConnectionClosed));
}

void AuthenticationService::SendFailure(bool partialSuccess) {
  const auto failure = SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_FAILURE);
  failure->PutString(GetContinueList());
  failure->PutBoolean(partialSuccess);
  pump_.SendPacket(failure);
}

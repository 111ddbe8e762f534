#include "server/tervoxd/auth/AuthenticationService.h"

#include <algorithm>

#include "Library/VUtils/system/VTextFile.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/users/CutForLog.h"
#include "ssh/keys/PublicKey.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/UserauthMessages.h"

// The client's requests. The verdicts are in AuthenticationServiceVerdicts.cpp.

using SSH2::DisconnectReason;
using SSH2::SSHPacket;

// Refused questions about keys don't count as failed log-ins, nor do methods that the client gives
// up before it has sent a password or another answer. But they cost work and lines in the log, so a
// client that sends more requests than any honest one is disconnected.
static constexpr uint32_t kMostRequests = 50;

AuthenticationService::AuthenticationService(SSH2::IPacketPump& pump)
    : pump_(pump),
      session_(SessionPointer::Retain(dynamic_cast<IClientSession*>(pump.GetSink()))) {}

void AuthenticationService::Start() {
  UpdateContinueList();
  if (session_->GetConfig()->EnableAuthenticationBanner) SendFileAsBanner();
}

void AuthenticationService::SendFileAsBanner() {
  constexpr size_t kEnough = 2048;  // characters; the line that reaches it is the last one
  const VUnicodeString path = session_->GetConfig()->AuthenticationBannerPath;
  VTextFile file;
  if (path.IsEmpty() || !file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting)) {
    return;
  }
  VUnicodeString text, line;
  while (text.length() < kEnough && file.ReadLine(line)) {
    text += line;
    text += L'\n';
  }
  if (!text.IsEmpty()) SendBanner(text);
}

void AuthenticationService::SendBanner(const VUnicodeString& text) {
  const auto banner = SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_BANNER);
  banner->PutUTF8String(text.c_str());
  banner->PutString("en");
  pump_.SendPacket(banner);
  pump_.Trace(SSH2::kLevelEvents, L"SENT : SSH_MSG_USERAUTH_BANNER");
}

bool AuthenticationService::OnPacket(SSHPacket& packet) try {
  return failures_.AreRetriesUsedUp() || Dispatch(packet);
} catch (...) {  // after an exception, the method must not go on and succeed
  CancelAndCountGuess();
  pump_.OnInvalidPacket(packet);
  return true;
}

bool AuthenticationService::Dispatch(SSHPacket& packet) {
  static constexpr uint8_t kFirstOfMethods = 54, kLastOfMethods = 79;
  const auto refuse = [this](const std::string& name) {
    CancelAndCountGuess();
    pump_.Disconnect(DisconnectReason::ProtocolError,
                     VReportMessageParams(msg::PacketNotForServers).With(name));
    return true;
  };
  const uint8_t number = packet.GetMessageNumber();
  switch (number) {
    case SSH2::SSH_MSG_USERAUTH_REQUEST:
      OnRequest(packet);
      return true;
    case SSH2::SSH_MSG_USERAUTH_FAILURE:
      return refuse("SSH_MSG_USERAUTH_FAILURE");
    case SSH2::SSH_MSG_USERAUTH_SUCCESS:
      return refuse("SSH_MSG_USERAUTH_SUCCESS");
    case SSH2::SSH_MSG_USERAUTH_BANNER:
      return refuse("SSH_MSG_USERAUTH_BANNER");
  }
  if (number < kFirstOfMethods || number > kLastOfMethods) return false;
  const AuthenticatorPointer method = method_;  // a verdict clears method_
  return (method && method->HandleMethodMessage(packet)) || refuse(std::to_string(number));
}

void AuthenticationService::OnRequest(SSHPacket& request) {
  if (CancelAndCountGuess() || ++requests_ > kMostRequests) return DisconnectAfterFailures();
  const SSH2::SSHPacketNoThrowScope noThrow(request);
  VString service, methodName;
  if (!request.GetUTF8String(userName_, /*sanitize=*/true) || !request.GetString(service) ||
      !request.GetString(methodName)) {
    return pump_.OnInvalidPacket(request);
  }
  if (session_->IsClientBanned()) return DisconnectAfterFailures();

  const UserPointer user = session_->GetUser();
  const UserNameOutcome outcome = user->SetUserName(userName_, /*checkDeniedUsers=*/true);
  const bool isForConnection = service == "ssh-connection";
  if (outcome != UserNameOutcome::Same || !isForConnection) BeginAnew(*user);
  if (outcome == UserNameOutcome::Refused) {
    continueList_.RemoveAll();
    return Refuse(/*countFailure=*/true);
  }
  VReportMessageParams report;
  if (!user->CheckRootLogin(*session_, report)) {
    failures_.Record(*session_);
    return pump_.Disconnect(DisconnectReason::ByApplication, report);
  }
  if (!isForConnection) return Refuse(/*countFailure=*/true);

  const bool isNone = methodName == "none";
  if (isNone || CanContinueWith(methodName)) method_ = CreateAuthenticator(methodName, *this);
  if (!method_) {
    LogUnavailable(methodName);
    return Refuse(/*countFailure=*/!isNone);
  }
  if (TakesPassword(methodName) && !AllowOrRefuse(methodName)) return;
  const AuthenticatorPointer method = method_;  // a verdict clears method_
  method->Authenticate(request, *user);
}

void AuthenticationService::LogUnavailable(const VString& method) const {
  LogForSession(*session_, topic::kAuthentication, msg::MethodNotAvailable,
                SSH2::MakePrintable(CutForLog(method)), session_->GetUser()->GetDisplayName());
}

// Refuses a method that the user's sub-configuration doesn't allow. This is called before the
// password is checked: a later refusal would tell the client that the password was right.
bool AuthenticationService::AllowOrRefuse(const VString& method) {
  const bool isConfigured = session_->ApplyUserSubconfiguration();
  if (isConfigured && IsMethodAllowed(method, *session_->GetConfig())) return true;
  LogUnavailable(method);
  CancelMethod();
  UpdateContinueList();
  if (isConfigured) {
    Refuse(/*countFailure=*/false);
  } else {
    DisconnectMisconfigured();
  }
  return false;
}

// Methods that have succeeded for another user or service don't count.
void AuthenticationService::BeginAnew(IUser& user) {
  session_->DropUserSubconfiguration();
  user.EndPam();
  user.SetAuthenticatedKey(nullptr);
  succeeded_.RemoveAll();
  proved_.RemoveAll();
  hasPasswordFailed_ = false;
  UpdateContinueList();
}

void AuthenticationService::UpdateContinueList() {
  const auto config = session_->GetConfig();
  continueList_.RemoveAll();
  for (const RegisteredMethod& method : GetRegisteredMethods()) {
    const VString& name = method.name;
    if (name == "none" || HasSucceeded(name) || !IsMethodAllowed(name, *config)) continue;
    // After the first success only required methods are offered: clients would try the others in
    // vain.
    if (!succeeded_.IsEmpty() && !IsStillRequired(name)) continue;
    // "gssapi-keyex" needs the context of a GSSAPI key exchange.
    if (name == "gssapi-keyex" && !pump_.GetTransport().GetKexGssapiContext()) continue;
    continueList_.Add(name);
  }
}

bool AuthenticationService::CanContinueWith(const VString& method) const {
  return std::ranges::find(continueList_, method) != continueList_.end();
}

VString AuthenticationService::GetContinueList() const {
  return VJoinStrings(continueList_, ",");
}

void AuthenticationService::CancelMethod() {
  if (const AuthenticatorPointer method = std::move(method_)) method->Cancel();
}

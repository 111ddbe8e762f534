#include "httpsd/HttpsClientSession.h"

#include <algorithm>

#include "httpsd/HttpsdMessages.h"
#include "httpsd/engine/HttpCalDavProcessor.h"
#include "httpsd/engine/HttpFileProcessor.h"
#include "httpsd/engine/HttpRedirectProcessor.h"
#include "httpsd/logins/AccountMark.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/SessionMessages.h"
#include "server/tls/ServerTls.h"
#include "server/users/VUserUnix.h"

// Browsers keep connections that they may never use again. Their log-ins outlive the connections.
static constexpr uint32_t kBrowserIdleSeconds = 120;
// Until a log-in they have less time: a browser opens six connections, and those of a whole office
// would reach the limit for clients without a log-in.
static constexpr uint32_t kStrangersBrowserIdleSeconds = 5;

HttpsClientSession::HttpsClientSession(TokenManager& tokens)
    : CommonClientSession(CreateUser, /*number=*/0), tokens_(tokens) {}

// ---- The beginning. ----

void HttpsClientSession::Start(void* listenContext, ISocket* socket, IInternetAddress* local,
                               IInternetAddress* client) {
  const auto& entry = *static_cast<const HttpListenEntry*>(listenContext);
  SetSocket(socket);
  SetConnectionAddresses(client, local);
  if (entry.isTls) tls_ = {entry.certificate, GetEnabledTlsVersions()};
  processor_ = CreateProcessor(entry, socket);
  // The connection must end soon after the master has ended or reloaded. After a restart, this
  // process doesn't know the new daemon's log-ins, and would refuse their cookies. After a reload,
  // the users of this connection may no longer be allowed, but a first request is still answered.
  tokens_.GetMasterWatch().Await([this](bool isReload) {
    if (processor_) processor_->Retire(/*awaitsFirst=*/isReload);
  });
}

std::unique_ptr<HttpProcessor> HttpsClientSession::CreateProcessor(const HttpListenEntry& entry,
                                                                   ISocket* socket) {
  IHttpProcessorSink& sink = *this;
  switch (entry.kind) {
    case HttpListenerKind::CalDav:  // no setting asks for it yet
      return std::make_unique<HttpCalDavProcessor>(sink, socket);
    case HttpListenerKind::Redirect:
      return std::make_unique<HttpRedirectProcessor>(sink, socket, entry.redirectHost,
                                                     entry.httpsPort);
    case HttpListenerKind::Files:
      break;
  }
  return std::make_unique<HttpFileProcessor>(sink, socket, tokens_);
}

void HttpsClientSession::StartProtocol() {
  StartProcessor(HttpProcessor::Mode::Serve);
}

void HttpsClientSession::RefuseConnection(const VReportMessageParams& message) {
  Log(topic::kConnection, message);
  StartProcessor(HttpProcessor::Mode::Refuse);
}

void HttpsClientSession::StartProcessor(HttpProcessor::Mode mode) {
  ReleaseSocket();
  StartIdleTimer();  // also limits the time of the TLS handshake
  processor_->Start(mode, tls_);
}

void HttpsClientSession::LogTlsNegotiation(ISocketCredentials& credentials) {
  ::LogTlsNegotiation(*this, credentials, tls_->flags);
}

// ---- Logging in. ----

void HttpsClientSession::LogInWithPassword(const VUnicodeString& name, const VString& password,
                                           VerdictCompletion done) {
  const LoginResult result = CommonClientSession::LogInWithPassword(name, password, kHttpsLogin);
  if (result.outcome != LoginOutcome::Allowed) {
    LogRefusal(result);
    const bool isFinal = result.outcome == LoginOutcome::NameDenied ||
                         result.outcome == LoginOutcome::BadSubconfiguration;
    if (isFinal) return done(Verdict::RefusedForGood);
    if (result.outcome == LoginOutcome::Unavailable) return done(Verdict::LoginsDisabled);
    return done(RecordLoginFailure() ? Verdict::TooManyRetries : Verdict::Refused);
  }
  SetSessionId(tokens_.NextSessionNumber());
  FireLoginTriggers();
  if (!AdmitUser()) return processor_->CloseConnection();
  StartIdleTimer();  // the user may have another limit
  RecordLoginSuccess("password");
  done(Verdict::Accepted);
}

void HttpsClientSession::AdoptLogin(const SharedLogin& login, VerdictCompletion done) {
  if (GetSessionId() != 0 && GetSessionId() != login.sessionNumber) {
    VReportMessageParams message = MakeSessionMessage(*this, msg::SessionNumberCorrected);
    message.AddFormattedInsert(L"%1!05d!", login.sessionNumber);
    Log(topic::kAuthentication, message);
  }
  SetSessionId(login.sessionNumber);
  LoginResult result = CommonClientSession::AdoptLogin(VUnicodeString(Str::ToText(login.userName)),
                                                       login.umask, kHttpsLogin);
  // The account may have been removed since, and another one may have its name.
  if (result.outcome == LoginOutcome::Allowed && GetAccountMark(*GetUser()) != login.account) {
    result = {LoginOutcome::LoginDenied};
  }
  if (result.outcome != LoginOutcome::Allowed) {
    LogRefusal(result);
    return done(Verdict::Refused);
  }
  if (!AdmitUser()) return processor_->CloseConnection();
  StartIdleTimer();
  done(Verdict::Accepted);
}

void HttpsClientSession::LogRefusal(const LoginResult& result) const {
  constexpr int32_t kTopic = topic::kAuthentication;
  switch (result.outcome) {
    case LoginOutcome::WrongPassword:
      return Log(kTopic, msg::SessionError,
                 VReportMessageParams::GetMessageTextForId(msg::WebPasswordRejected));
    case LoginOutcome::Unavailable:
    case LoginOutcome::AccountRefused:
      return Log(kTopic, result.report);
    case LoginOutcome::ServiceDenied:
      return Log(kTopic, msg::HttpsAccessDenied, GetUser()->GetDisplayName());
    default:
      return Log(kTopic, msg::WebLoginDenied, GetUser()->GetDisplayName());
  }
}

void HttpsClientSession::ClearLoggedOn() {
  LogOff();
  SetSessionId(0);  // so that a refusal of the next user isn't logged with this user's number
  StartIdleTimer();
}

// ---- Time-outs and the end. ----

CommonClientSession::IdleLimit HttpsClientSession::GetIdleLimit() const {
  if (processor_->IsBrowser()) {
    const bool isLoggedIn = GetSessionId() != 0;
    return {isLoggedIn ? kBrowserIdleSeconds : kStrangersBrowserIdleSeconds,
            msg::BrowserConnectionIdle};
  }
  return {processor_->GetIdleTimeout().value_or(0), msg::SessionIdle};
}

void HttpsClientSession::Terminate(const VReportMessageParams&) {
  processor_->Disconnect();
}

void HttpsClientSession::OnConnectionEnded(const VReportMessageParams& reason) {
  VReportMessageParams message(reason == 0 ? msg::HttpSessionEnded : msg::HttpSessionFailed);
  if (reason != 0) message.AddInsert(reason.GetSingleLineTextTrimmed());
  Log(topic::kConnection, message);
  EndSession();
}

void HttpsClientSession::EndSession() {
  StopTimers();
  CloseSocket();
  GetServer()->RequestExit(0);
}

void HttpsClientSession::Shutdown() {
  processor_.reset();
  CommonClientSession::Shutdown();
}

void HttpsClientSession::SetLogEventInfo(VLogEvent& event) const {
  CommonClientSession::SetLogEventInfo(event);
  if (processor_) processor_->AdjustLogEvent(event);
}

#include "ftpsd/FtpsClientSession.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/SessionMessages.h"
#include "server/tls/ServerTls.h"
#include "server/users/CertificateKey.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"
#include "server/vfs/CompletionWaiter.h"

FtpsClientSession::FtpsClientSession() : CommonClientSession(CreateUser) {}

// ---- The beginning. ----

void FtpsClientSession::Start(void* listenContext, ISocket* socket, IInternetAddress* local,
                              IInternetAddress* client) {
  settings_ = *static_cast<const FtpsListenSocketInfo*>(listenContext);
  SetSocket(socket);
  SetConnectionAddresses(client, local);
}

void FtpsClientSession::RefuseConnection(const VReportMessageParams&) {
  StartProcessor(/*isRefused=*/true);
}

void FtpsClientSession::StartProcessor(bool isRefused) {
  StartAuthenticationTimer();
  processor_ = std::make_unique<FtpCommandProcessor>(*GetSocket(), settings_, *this,
                                                     static_cast<IFtpCommandProcessorSink&>(*this));
  ReleaseSocket();
  processor_->Start(isRefused);
}

void FtpsClientSession::ReportTlsNegotiation(ISslSocket& socket) {
  LogTlsNegotiation(*this, socket.GetCredentials(), settings_.tlsVersions);
  const CertificatePointer certificate = socket.GetCredentials().GetPeerCertificate();
  CertificateDetails details;
  if (!certificate || !certificate->GetDetails(details)) return;
  VReportMessageParams message(msg::FtpClientCertificate);
  for (const VUnicodeString& text :
       {details.displayName, details.serialNumber, details.commonName, details.organizationalUnit,
        details.organization, details.country, details.validFrom, details.validTo,
        details.thumbprint}) {
    message.AddInsert(text);
  }
  Log(topic::kDebug, message);
}

// ---- Logging in. ----

void FtpsClientSession::Login(const VUnicodeString& user, const VString& password) {
  loginMethod_ = "password";
  FinishLogin(LogInWithPassword(user, password, kFtpsLogin));
}

void FtpsClientSession::LoginWithCertificate(const VUnicodeString& user,
                                             const PeerCertificateStatus& certificate) {
  loginMethod_ = "certificate";
  if (!NameUser(user)) return FinishLogin({LoginOutcome::NameDenied});
  if (!certificate.trusted) {
    const auto reason = VReportMessageParams(certificate.statusId).With(certificate.detail);
    Log(topic::kAuthentication, msg::SessionError, reason.GetSingleLineTextTrimmed());
    return RefuseCertificate();
  }
  // The user's subconfiguration may have stricter rules for keys.
  if (!ApplyUserSubconfiguration()) return FinishLogin({LoginOutcome::BadSubconfiguration});
  VBasicBuffer der(0);
  if (certificate.certificate->GetDer(der) &&
      CheckCertificateKey({static_cast<const uint8_t*>(der.GetData()), der.GetDataLength()},
                          *this)) {
    return FinishLogin(LogIn(loginMethod_, kFtpsLogin));
  }
  RefuseCertificate();
}

void FtpsClientSession::RefuseCertificate() {
  countsAsFailure_ = true;
  GetUser()->LogAuthenticationRejected(*this, loginMethod_);
  RefuseLogin(VReportMessageParams(msg::FtpLoginAccessDenied).With(GetUser()->GetDisplayName()));
}

void FtpsClientSession::FinishLogin(const LoginResult& result) {
  const auto deny = [this](uint32_t id, uint32_t forClient = 0) {
    RefuseLogin(VReportMessageParams(id).With(GetUser()->GetDisplayName()), forClient);
  };
  countsAsFailure_ = result.CountsAsFailure();
  switch (result.outcome) {
    case LoginOutcome::NameDenied:
    case LoginOutcome::BadSubconfiguration:
      // For FtpUserDenied, the processor closes the connection unless a password may still follow.
      return deny(msg::FtpUserDenied, msg::FtpUserDeniedReply);
    // After LoginDenied and ServiceDenied, the client gets the same reply as for a wrong password.
    case LoginOutcome::LoginDenied:
      return deny(msg::FtpLoginAccessDenied);
    case LoginOutcome::ServiceDenied:
      Log(topic::kAuthentication, msg::SessionError,
          VReportMessageParams(msg::FtpServiceDenied)
              .With(GetUser()->GetDisplayName())
              .GetSingleLineTextTrimmed());
      return deny(msg::FtpServiceDenied);
    case LoginOutcome::Unavailable:
      return RefuseLogin(result.report, msg::LoginsDisabled);
    case LoginOutcome::WrongPassword:
    case LoginOutcome::AccountRefused:
      return RefuseLogin(result.report.GetMessageId() != 0
                             ? result.report
                             : VReportMessageParams(msg::FtpPasswordRefused));
    case LoginOutcome::Allowed:
      break;
  }
  VReportMessageParams refusal;
  if (!CountUserConnection(refusal)) {
    Log(topic::kConnection, refusal);
    return RefuseLogin(refusal, msg::FtpTooManyConnections);
  }
  haveLoginTriggersRun_ = true;
  FireLoginTriggers();
  if (!AdmitUser()) return processor_->RequestClose();

  using Protocol = VirtualFileSystem::Protocol;
  const auto files = MakeObject<VirtualFileSystem>(
      *this, processor_->HasUsedTls() ? Protocol::Ftps : Protocol::Ftp);
  const Status status = WaitFor([&](auto done) {
    files->SetupConfiguredRoots([done](const Status& forLog, const Status&) { done(forLog); });
  });
  if (!status) return RefuseLogin(status.GetReport(), msg::FtpFileSystemNotSetUp);
  files_ = files;
  CancelAuthenticationTimer();
  StartIdleTimer();
  RecordLoginSuccess(loginMethod_);
  processor_->OnLoggedIn();
}

void FtpsClientSession::RefuseLogin(const VReportMessageParams& reason, uint32_t forClient) {
  Logout();
  processor_->OnLoginRefused(reason, forClient);
}

void FtpsClientSession::Logout() {
  if (std::exchange(haveLoginTriggersRun_, false)) FireLogoutTriggers();
  if (files_) {
    files_.Release();
    CancelIdleTimer();
    StartAuthenticationTimer();
  }
  LogOff();
}

// ---- Limits and facts. ----

VUnknownPointer<IWrapperSocket> FtpsClientSession::CreateThrottle() {
  return CommonClientSession::CreateThrottle(/*inner=*/nullptr);  // Channel::SetThrottle sets it
}

uint64_t FtpsClientSession::GetIdleSeconds() const {
  return VGetElapsedSince(processor_->GetActivity().last) / kFileTimeSecond;
}

CommonClientSession::IdleLimit FtpsClientSession::GetIdleLimit() const {
  return {static_cast<uint32_t>(GetConfig()->FTPSIdleTimeout), msg::SessionIdle};
}

VUnicodeString FtpsClientSession::GetProtocolNames() const {
  return processor_ && processor_->HasUsedTls() ? L"FTPS" : L"FTP";
}

// ---- The end. ----

bool FtpsClientSession::IsEnding() const {
  if (CommonClientSession::IsEnding()) return true;
  return processor_ && processor_->HasClientVanished() && !processor_->HasTransfer();
}

void FtpsClientSession::Terminate(const VReportMessageParams& reason) {
  if (!processor_) return EndSession();
  processor_->EndService(reason == msg::ProcessTerminated ? msg::FtpServiceNotAvailable
                                                          : msg::FtpTimeout);
}

void FtpsClientSession::EndSession() {
  if (processor_) return processor_->Close();
  CloseSocket();
  GetServer()->RequestExit(0);
}

void FtpsClientSession::OnCommandProcessorClosed(uint32_t error) {
  VReportMessageParams end(msg::FtpSessionEnded);
  if (error != 0 && error != msg::OperationAborted && error != msg::SocketClosed) {
    end.Reset(msg::FtpSessionFailed);
    end.AddMessageInsert(error);
  }
  Log(topic::kConnection, end);
  Logout();
  StopTimers();
  GetServer()->RequestExit(0);
}

void FtpsClientSession::Shutdown() {
  if (processor_) processor_->Close();
  StopTimers();
  CommonClientSession::Shutdown();
}

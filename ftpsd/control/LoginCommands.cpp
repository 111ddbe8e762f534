// USER, PASS and QUIT; AUTH, PBSZ, PROT and CCC.

#include "ftpsd/control/FtpCommandProcessor.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "ftpsd/protocol/Words.h"
#include "server/session/SessionMessages.h"
#include "server/users/CutForLog.h"

// ---- Logging in. ----

void FtpCommandProcessor::ProcessUser() {
  if (argument_.IsEmpty()) return Reply(msg::FtpUserInvalid);
  Logout();
  control_->SetThrottle(nullptr);
  userName_ = ToWide(argument_);

  PeerCertificateStatus certificate;
  // GetTlsSocket is null before TLS has begun, so IsProtected must be asked first.
  if (settings_.clientCertificates != ClientCertificateMode::None && control_->IsProtected() &&
      control_->GetTlsSocket()->GetCredentials().GetPeerCertificateStatus(certificate)) {
    BeginLogin(LoginKind::Certificate);
    return sink_.LoginWithCertificate(userName_, certificate);
  }
  // With Requested, a client that showed no certificate can still log in by password; with
  // Required it is refused here, and BeginLogin isn't reached.
  if (settings_.clientCertificates != ClientCertificateMode::Required) {
    return Reply(msg::FtpPasswordRequired);
  }
  Log(topic::kError, VReportMessageParams(msg::FtpUserNeedsCertificate));
  Reply(msg::FtpUserInvalid);
}

void FtpCommandProcessor::ProcessPass() {
  const VString password = encoding_.SecretToLocale(VString(std::move(password_)));
  // Simple devices send PASS whatever the reply to USER was.
  if (IsLoggedIn() && loginKind_ == LoginKind::Certificate) return Reply(msg::FtpLoggedIn);
  // Under Required no password can log in. These refusals don't reach OnLoginFailed, so they don't
  // count as failed tries.
  if (password.IsEmpty() || settings_.clientCertificates == ClientCertificateMode::Required) {
    return Reply(msg::FtpLoginFailed);
  }
  if (userName_.IsEmpty() || IsLoggedIn()) return Reply(msg::FtpUserFirst);
  BeginLogin(LoginKind::Password);
  sink_.Login(userName_, password);
}

// Comes before the call of the sink, whose answer depends on it: OnLoggedIn and OnLoginRefused go
// by loginKind_ and end the pause with Resume.
void FtpCommandProcessor::BeginLogin(LoginKind kind) {
  loginKind_ = kind;
  control_->Pause();
}

void FtpCommandProcessor::OnLoggedIn() {
  if (control_->IsClosing()) return;
  // Set before the reply is written and before Resume, as a Channel's layers may change only while
  // no read or write is outstanding.
  control_->SetThrottle(sink_.CreateThrottle().Get());
  Reply(loginKind_ == LoginKind::Password ? msg::FtpLoggedIn : msg::FtpLoggedInByCertificate);
  control_->Resume();
}

void FtpCommandProcessor::OnLoginRefused(const VReportMessageParams& reason, uint32_t forClient) {
  if (control_->IsClosing()) return;
  LogCommandEvent(reason);
  ReplyLoginRefusal(reason, forClient);
  control_->Resume();
}

void FtpCommandProcessor::ReplyLoginRefusal(const VReportMessageParams& reason,
                                            uint32_t forClient) {
  const bool isByCertificate = loginKind_ == LoginKind::Certificate;
  // Returns before OnLoginFailed, so a certificate that was only requested costs no try. userName_
  // stays, and PASS can follow at once.
  if (isByCertificate && settings_.clientCertificates == ClientCertificateMode::Requested) {
    return Reply(msg::FtpPasswordRequired);
  }
  const bool wasLastTry = sink_.OnLoginFailed();
  if (isByCertificate) {
    Reply(msg::FtpUserInvalid);
  } else if (wasLastTry) {
    Reply(msg::FtpLoginFailedBecause,
          Status(VReportMessageParams(msg::TooManyRetries).With(CutForLog(userName_))));
  } else if (forClient != 0) {
    Reply(msg::FtpLoginFailedBecause, Status(forClient));
  } else {
    Reply(msg::FtpLoginFailed);
  }
  // A refused certificate gets here only under Required, as Requested has returned above, and then
  // ProcessPass would refuse a password too.
  if (isByCertificate || wasLastTry || reason == msg::FtpUserDenied) RequestClose();
}

void FtpCommandProcessor::ProcessQuit() {
  Reply(msg::FtpGoodbye);
  RequestClose();
}

// ---- Protection. ----

void FtpCommandProcessor::ProcessAuth() {
  if (!BeginsWith(argument_, "TLS") && !BeginsWith(argument_, "SSL")) {
    return Reply(msg::FtpMechanismUnknown, CutForLog(argument_));
  }
  if (control_->IsProtected()) return Reply(msg::FtpMechanismAlreadySet, argument_);
  if (!settings_.certificate) return Reply(msg::FtpSecurityUnavailable);
  Logout();
  hasBufferSize_ = false;
  // Clients that are older than PROT ask for protected data by the name of the mechanism.
  const std::string mechanism = ToUpper(argument_);
  // AUTH SSL and AUTH TLS-P protect data connections from the start; after AUTH TLS they stay
  // clear until PROT P.
  connector_.SetProtected(mechanism == "SSL" || mechanism == "TLS-P");
  // Has to come before BeginTls: the client starts its handshake only when it has read this reply
  // in the clear.
  Reply(msg::FtpAuthAccepted, argument_);
  control_->BeginTls(*settings_.certificate, settings_.GetControlTlsFlags());
}

void FtpCommandProcessor::ProcessPbsz() {
  // ParseNumber gives an empty optional for text that is no number, and that compares unequal to
  // 0, so it is refused like any size but 0.
  if (ParseNumber(argument_) != 0u) return Reply(msg::FtpBufferSizeInvalid);
  if (!control_->IsProtected()) return Reply(msg::FtpBufferSizeWithoutTls);
  hasBufferSize_ = true;
  Reply(msg::FtpBufferSizeSet);
}

void FtpCommandProcessor::ProcessProt() {
  // Simple devices leave out PBSZ, which has no meaning over TLS.
  if (!hasBufferSize_ && !control_->IsProtected()) return Reply(msg::FtpBufferSizeFirst);
  const std::string level = ToUpper(argument_);
  if (level != "C" && level != "P") return Reply(msg::FtpProtectionNotSupported);
  connector_.SetProtected(level == "P");
  Reply(msg::FtpProtectionSet, level);
}

void FtpCommandProcessor::ProcessCcc() {
  if (!control_->IsProtected()) return Reply(msg::FtpClearAlready);
  if (settings_.encryption == EncryptionLevel::All) return Reply(msg::FtpDeniedByPolicy);
  // Comes before EndTls, as the client expects this reply under TLS. The connector's setting isn't
  // touched: after PROT P, data connections stay protected.
  Reply(msg::FtpClearingControl);
  control_->EndTls();
}

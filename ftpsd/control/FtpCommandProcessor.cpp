#include "ftpsd/control/FtpCommandProcessor.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/net/TcpState.h"
#include "ftpsd/data/TemporaryFailure.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "ftpsd/protocol/Words.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/users/CutForLog.h"

FtpCommandProcessor::FtpCommandProcessor(ISocket& socket, const FtpsListenSocketInfo& settings,
                                         const IClientSession& session,
                                         IFtpCommandProcessorSink& sink)
    : settings_(settings),
      session_(session),
      sink_(sink),
      control_(MakeObject<ControlConnection>(socket, static_cast<Owner&>(*this), activity_)),
      connector_(*this, session, settings.encryption == EncryptionLevel::All),
      data_(*this, connector_, activity_) {}

// ---- The connection. ----

void FtpCommandProcessor::Start(bool isRefused) {
  isRefused_ = isRefused;
  verb_ = settings_.isImplicit ? "TLS-Implicit" : "TLS-Explicit";  // for the greeting's log record
  if (!settings_.isImplicit) return SendGreeting();
  if (settings_.certificate) {
    // Old clients of implicit TLS expect protected data without PROT. They get it if unprotected
    // data would be refused.
    connector_.SetProtected(settings_.encryption == EncryptionLevel::All);
    return control_->BeginTls(*settings_.certificate, settings_.GetControlTlsFlags());
  }
  Log(topic::kError, VReportMessageParams(msg::FtpNoControlCertificate));
  RequestClose();
}

void FtpCommandProcessor::SendGreeting() {
  isGreeted_ = true;
  if (isRefused_) {
    Reply(msg::FtpServiceNotAvailable);
    return RequestClose();
  }
  const VUnicodeString version = GetServerConfig()->FTPSIdentVersion;
  SendReply(version.IsEmpty()
                ? VReportMessageParams(msg::FtpGreeting).With(FormatVersionText(kProductVersion))
                : VReportMessageParams(msg::FtpConfiguredGreeting).With(version));
  control_->Resume();
}

void FtpCommandProcessor::OnNegotiated(SocketStatus status) {
  ISslSocket& tls = *control_->GetTlsSocket();
  if (status != 0) {
    VReportMessageParams failure(msg::FtpControlNegotiationFailed);
    failure.AddFormattedInsert(L"%1!0X!", status);
    AddInsert(failure, Status(tls.GetCredentials().ExplainHandshake(status)));
    Log(topic::kError, failure);
    Reply(msg::FtpNegotiationFailed);  // for a client that spoke no TLS; any other got an alert
    return RequestClose(status);
  }
  hasUsedTls_ = true;
  sink_.ReportTlsNegotiation(tls);
  Log(topic::kConnection, VReportMessageParams(msg::FtpControlProtected));
  if (settings_.clientCertificates == ClientCertificateMode::Required &&
      !tls.GetCredentials().GetPeerCertificate()) {
    Log(topic::kError, VReportMessageParams(msg::FtpClientCertificateMissing));
    return RequestClose();
  }
  if (!isGreeted_) SendGreeting();
}

void FtpCommandProcessor::OnProtectionDropped() {
  Log(topic::kConnection, VReportMessageParams(msg::FtpControlCleared));
}

// The next user must get neither the data connection nor the REST offset of this one.
void FtpCommandProcessor::Logout() {
  data_.Abort();
  connector_.Reset();
  restartOffset_ = 0;
  sink_.Logout();
}

void FtpCommandProcessor::EndService(uint32_t reply) {
  if (control_->IsClosing()) return;
  data_.Abort();
  verb_ = argument_ = "";  // the reply answers no command
  Reply(reply);
  RequestClose();
}

void FtpCommandProcessor::RequestClose(uint32_t error) {
  Logout();
  control_->CloseAfterReplies(error);
}

void FtpCommandProcessor::Close() {
  control_->Close(0);
  data_.Close();
}

// A transfer goes on until its data connection ends, since small devices close both connections
// right after they have sent a file. Whether the file then counts as complete, EndUpload decides.
// After the transfer, the control connection is read again, and calls this again.
void FtpCommandProcessor::OnClientLeft(SocketStatus status) {
  if (data_.HasTransfer()) return control_->Pause();
  if (status != 0) return control_->Close(status);
  control_->CloseAfterReplies(0);
}

bool FtpCommandProcessor::HasClientVanished() const {
  return !hasQuit_ && HasPeerHungUp(control_->GetPlainSocket());
}

void FtpCommandProcessor::OnClosed(uint32_t error) {
  data_.Close();
  sink_.OnCommandProcessorClosed(error);
}

// ---- Commands. ----

void FtpCommandProcessor::OnCommand(const CommandLine& line) {
  constexpr int kMostBeforeLogin = 500;  // limited because each command is logged
  if (data_.HasTransfer()) return OnCommandDuringTransfer(line);
  if (!IsLoggedIn() && ++commandsBeforeLogin_ > kMostBeforeLogin) {
    return EndService(msg::FtpServiceNotAvailable);
  }
  TakeCommand(line);
  if (line.isTooLong) return Reply(msg::FtpCommandTooLong);

  const FtpCommandEntry* const entry = FindCommand(line.verb);
  if (const uint32_t refusal = FindRefusal(entry)) return Reply(refusal);
  previousCommand_ = std::exchange(currentCommand_, entry->verb);
  if (line.MayHoldPassword()) password_ = line.argument;
  if (entry->needs & kPath) argument_ = encoding_.PathFromUserLocale(argument_);
  (this->*entry->handle)();
}

// Commands that come during a transfer are answered after it. Many clients send NOOP during a
// transfer, so that firewalls don't forget the control connection.
void FtpCommandProcessor::OnCommandDuringTransfer(const CommandLine& line) {
  control_->PutBack(line);
  if (IsWord(line.verb, "ABOR")) return data_.Abort();  // after which ProcessAbor replies
  hasQuit_ |= IsWord(line.verb, "QUIT");
  if (!IsWord(line.verb, "NOOP")) control_->Pause();  // the next bytes may be TLS, as after AUTH
}

void FtpCommandProcessor::TakeCommand(const CommandLine& line) {
  const bool isSecret = line.MayHoldPassword();
  verb_ = isSecret ? "PASS" : encoding_.Decode(line.verb);
  argument_ = isSecret ? "***" : encoding_.Decode(line.argument);
}

const FtpCommandProcessor::FtpCommandEntry* FtpCommandProcessor::FindCommand(
    std::string_view verb) {
  const auto table = GetCommandTable();
  const auto entry = std::ranges::find_if(
      table, [verb](const FtpCommandEntry& known) { return IsWord(verb, known.verb); });
  return entry != table.end() ? &*entry : nullptr;
}

uint32_t FtpCommandProcessor::FindRefusal(const FtpCommandEntry* entry) const {
  if (!entry) return IsLoggedIn() ? msg::FtpCommandInvalid : msg::FtpNotLoggedIn;
  if (entry->needs & kLogin && !IsLoggedIn()) return msg::FtpNotLoggedIn;
  const bool needsTls =
      (settings_.encryption == EncryptionLevel::All && entry->needs & kTlsIfAll) ||
      (settings_.encryption == EncryptionLevel::Login && entry->needs & kTlsIfLogin);
  return needsTls && !control_->IsProtected() ? msg::FtpCommandNeedsProtection : 0;
}

// ---- Replies. ----

void FtpCommandProcessor::AddInsert(VReportMessageParams& message, std::string_view utf8) {
  message.AddInsert(ToWide(utf8));
}

void FtpCommandProcessor::AddInsert(VReportMessageParams& message, const VUnicodeString& text) {
  message.AddInsert(text);
}

void FtpCommandProcessor::AddInsert(VReportMessageParams& message, const Status& status) {
  message.AddInsert(status.GetReport().GetSingleLineTextTrimmed());
}

void FtpCommandProcessor::ReplyOutcome(const Status& status, uint32_t success, uint32_t failure) {
  if (!status) return ReplyFailure(status, failure);
  Reply(success);
}

void FtpCommandProcessor::ReplyFailure(const Status& failure, uint32_t id) {
  Reply(IsTemporary(failure) ? msg::FtpFileUnavailableNow : id, failure);
}

void FtpCommandProcessor::ReplyLines(uint32_t id, const std::vector<VString>& lines) {
  const VReportMessageParams reply = VReportMessageParams(id).With(L"");  // the lines come below it
  control_->Send(encoding_.FormatReply(reply, lines));
  LogReply(reply);
}

void FtpCommandProcessor::SendReply(const VReportMessageParams& reply, bool isOfTransfer) {
  control_->Send(encoding_.FormatReply(reply));
  LogReply(reply, isOfTransfer);
}

// ---- The log. ----

VUnicodeString FtpCommandProcessor::ForLog(const VUnicodeString& text) const {
  return IsLoggedIn() ? text : CutForLog(text);
}

void FtpCommandProcessor::LogReply(const VReportMessageParams& reply, bool isOfTransfer) const {
  const wchar_t* const text = reply.GetSingleLineTextTrimmed();
  const auto code = static_cast<int32_t>(wcstol(text, nullptr, 10));
  const int32_t about = code / 10 % 10;  // RFC 959 gives the second digit this meaning
  // The plain log has no columns for the user and the command, so the message has them.
  const VString command = argument_.IsEmpty() ? verb_ : verb_ + " " + argument_;
  const auto message = MakeSessionMessage(session_, msg::FtpReplyLogged,
                                          ForLog(session_.GetUser()->GetDisplayName()),
                                          ForLog(ToWide(command)), text);
  VLogEvent event = MakeCommandEvent(about == 2   ? topic::kConnection
                                     : about == 3 ? topic::kAuthentication
                                                  : topic::kFiles,
                                     message);
  event.SetStatus(code);
  event.SetBytesSent(data_.GetListBytes());
  if (isOfTransfer) connector_.AddAddressesTo(event);
  PostLogEvent(event);
}

void FtpCommandProcessor::LogCommandEvent(const VReportMessageParams& message) const {
  PostLogEvent(MakeCommandEvent(topic::kDebug, message));
}

VLogEvent FtpCommandProcessor::MakeCommandEvent(int32_t topic,
                                                const VReportMessageParams& message) const {
  VLogEvent event = MakeSessionEvent(session_, topic, message);
  event.SetMethod(ForLog(ToWide(verb_)).c_str());
  event.SetUriStem(ForLog(ToWide(argument_)).c_str());
  return event;
}

void FtpCommandProcessor::Log(int32_t topic, const VReportMessageParams& message) const {
  LogForSession(session_, topic, message);
}

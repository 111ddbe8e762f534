#include "httpsd/engine/HttpProcessor.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "httpsd/message/ErrorResponse.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Methods.h"
#include "server/interfaces/SessionLog.h"

// The first bytes of a request count as activity. Later ones of its head, and of its body if the
// client isn't logged in, count only when this many have come. If each byte counted, a client that
// sends one now and then would hold its process for ever.
static constexpr size_t kBytesOfProgress = 4096;
// How much of a body is buffered while the request's handler takes none of it.
static constexpr size_t kMostBufferedBytes = 2 * kLargestText;
static constexpr int kLevelOfDataTrace = 9;

HttpProcessor::HttpProcessor(IHttpProcessorSink& session, ISocket* socket)
    : session_(session),
      connection_(MakeObject<HttpConnection>(static_cast<IHttpConnectionSink&>(*this), socket)),
      lastActivity_(VGetMonotonicTime()) {}

HttpProcessor::~HttpProcessor() {
  connection_->Abandon();
}

// ---- The connection. ----

void HttpProcessor::Start(Mode mode, const std::optional<Tls>& tls) {
  mode_ = mode;
  isSecure_ = tls.has_value();
  if (!tls) return connection_->Start();
  if (!tls->certificate) return connection_->CloseAfterWrites();
  connection_->StartTls(*tls->certificate, tls->flags);
}

void HttpProcessor::OnConnected(ISocketCredentials* credentials) {
  if (credentials) session_.LogTlsNegotiation(*credentials);
  if (mode_ == Mode::Serve) return Advance();
  SendError(MakeMessage(msg::HttpServiceUnavailable), "Service is not currently available.",
            AfterError::Close);
  connection_->Disconnect(msg::HttpServiceUnavailable);
}

void HttpProcessor::OnReceived(const IBuffer& buffer) {
  trickledBytes_ += buffer.GetDataLength();
  const bool isUsersBody = phase_ == Phase::Response && IsLoggedOn();
  if (isUsersBody || !IsRequestUnderWay() || trickledBytes_ >= kBytesOfProgress) Touch();
  Trace("RECV", buffer);
  data_.AddRead(buffer.GetDataLength());
  hasNewInput_ = true;
  Advance();
}

void HttpProcessor::OnWritten() {
  Touch();
  hasNewRoom_ = true;
  Advance();
}

void HttpProcessor::Disconnect() {
  if (connection_->IsOpen() && !isResponseBegun_ && AnswersTimeout(IsRequestUnderWay())) {
    SendError(MakeMessage(msg::RequestTimedOut), "Request timeout", AfterError::Close);
  }
  connection_->Disconnect(msg::RequestTimedOut);
}

void HttpProcessor::Retire(bool awaitsFirst) {
  isRetired_ = true;
  awaitsFirst_ &= awaitsFirst;
  Advance();
}

void HttpProcessor::OnClosed(const VReportMessageParams& reason) {
  LogRequestLine();  // the connection may have ended within a head
  CompleteResponse();
  OnConnectionClosed();
  session_.OnConnectionEnded(reason);
}

void HttpProcessor::Touch() {
  lastActivity_ = VGetMonotonicTime();
  trickledBytes_ = 0;
}

uint64_t HttpProcessor::GetIdleSeconds() const {
  return VGetElapsedSince(lastActivity_) / kFileTimeSecond;
}

std::optional<uint32_t> HttpProcessor::GetIdleTimeout() {
  const auto seconds = session_.GetClientSession().GetConfig()->HTTPSIdleTimeout.GetValue();
  return seconds == 0 ? std::nullopt : std::optional(static_cast<uint32_t>(seconds));
}

// ---- Requests. ----

void HttpProcessor::ReleaseInput() {
  if (--holds_ == 0) Advance();
}

void HttpProcessor::Advance() {
  if (std::exchange(isProcessing_, true)) return;  // an outer call runs the loop
  const auto mayGoOn = [this] { return holds_ == 0 && connection_->IsOpen(); };
  while (mayGoOn() && TakeStep()) continue;
  isProcessing_ = false;
  if (!mayGoOn()) return;
  if (isRetired_ && !awaitsFirst_ && !IsRequestUnderWay()) {
    connection_->CloseAfterWrites();
  } else if (!connection_->IsReading() && NeedsInput()) {
    connection_->Read(data_.GetReadBuffer().Get());
  }
}

bool HttpProcessor::TakeStep() {
  if (phase_ == Phase::RequestLine) return CanSend() && ReadRequestLine();
  if (phase_ == Phase::Headers) return ReadHeaders();
  return isResponseComplete_ ? FinishRequest() : ContinueResponse();
}

bool HttpProcessor::NeedsInput() const {
  if (phase_ == Phase::RequestLine) return CanSend();
  if (phase_ == Phase::Headers) return true;
  return !data_.IsBodyReceived() && data_.GetBufferedCount() < kMostBufferedBytes;
}

bool HttpProcessor::IsRequestUnderWay() const {
  return phase_ != Phase::RequestLine || data_.HasData();
}

bool HttpProcessor::ReadRequestLine() {
  std::optional<std::string> line = data_.ReadRequestLine();
  if (!line) return false;
  phase_ = Phase::Headers;
  awaitsFirst_ = false;
  request_ = RequestLine::Parse(*line, *this).value_or(RequestLine());
  unloggedLine_ = std::move(*line);
  return true;
}

bool HttpProcessor::ReadHeaders() {
  data_.Skip(headers_.Read(data_.Peek()));
  if (!headers_.IsComplete()) return false;
  phase_ = Phase::Response;
  hasNewInput_ = true;  // so that OnRequest is called even if there is no body
  const bool wasBrowser = std::exchange(isBrowser_, headers_.IsBrowser());
  if (isBrowser_ != wasBrowser) session_.OnIdleLimitChanged();
  headers_.TraceReceived();
  if (data_.PrepareBody() && !isResponseComplete_) OnRequestHead();
  LogRequestLine();
  return true;
}

bool HttpProcessor::ContinueResponse() {
  if (std::exchange(hasNewInput_, false)) {
    Dispatch();
  } else if (std::exchange(hasNewRoom_, false)) {
    OnWriteCompleted();
  } else {
    return false;
  }
  return true;
}

void HttpProcessor::Dispatch() {
  if (!IsMethodEnabled(request_.method, *GetServerConfig())) {
    LogRequest(msg::HttpMethodDisabledForLog, request_.method);
    return SendErrorResponse(ErrorResponse::DisabledMethod(request_.method));
  }
  if (!OnRequest(request_, data_)) RefuseMethod(AfterError::Close);
}

void HttpProcessor::RefuseMethod(AfterError after) {
  LogAndSendError(MakeMessage(msg::HttpMethodUnsupported, request_.method),
                  "Unsupported HTTP request", after);
}

static bool AsksToClose(const HttpHeaders& headers) {
  const std::string* const options = headers.Find("Connection");
  return options && std::ranges::any_of(Str::Split(*options, ','), [](std::string_view option) {
           return Str::EqualsNoCase(Str::Trim(option), "close");
         });
}

bool HttpProcessor::IsLastRequest() const {
  return AsksToClose(headers_) || isRetired_ || LeavesRestUnread();
}

// If much of a body is still to come, browsers read the answer only when they have sent all of it,
// or when the connection closes. So the server closes it for them. From other clients the rest is
// read: many would take the close for a lost connection, and send the request again.
bool HttpProcessor::LeavesRestUnread() const {
  return data_.IsNextRequestInDoubt() || (isBrowser_ && data_.IsMuchMissing());
}

bool HttpProcessor::FinishRequest() {
  const bool isBodyRead = data_.DiscardBody();
  if (!isBodyRead && !LeavesRestUnread()) return false;  // more of it comes
  if (!isBodyRead || isLastRequest_) {
    connection_->CloseAfterWrites();
    return false;
  }
  OnRequestFinished();
  phase_ = Phase::RequestLine;
  request_ = {};
  headers_.Clear();
  data_.Reset();
  isResponseBegun_ = isResponseComplete_ = false;
  return true;
}

// ---- Responses. ----

void HttpProcessor::SendPacket(HttpPacket packet, std::string_view more) {
  if (packet.GetStatus().code != http_status::kContinue.code) {
    isResponseBegun_ = true;
    isLastRequest_ = IsLastRequest();
    if (isLastRequest_) packet.SetConnectionClose();
  }
  packet.Trace(*this);
  const VUnknownPointer<IBuffer> buffer = packet.ToBuffer(more.size());
  if (!more.empty()) buffer->Append(more.data(), more.size());
  SendBuffer(buffer.Get());
}

void HttpProcessor::SendErrorResponse(const ErrorResponse& response) {
  if (isResponseComplete_) return;
  // In the middle of another answer, only closing the connection can tell the client of the
  // failure.
  const bool isTooLate = isResponseBegun_, closes = isTooLate || response.IsCloseRequested();
  if (!isTooLate) SendPacket(response.GetPacket(*this));
  CompleteResponse();
  if (closes) connection_->CloseAfterWrites();
}

void HttpProcessor::SendBuffer(IBuffer* buffer) {
  Trace("SEND", *buffer);
  connection_->Write(buffer);
}

bool HttpProcessor::CanSend() const {
  return connection_->IsOpen() && connection_->GetWritesInFlight() < kMostWritesInFlight;
}

void HttpProcessor::CompleteResponse() {
  if (std::exchange(isResponseComplete_, true)) return;
  OnResponseComplete();
  Touch();  // the response may have taken longer than the idle time
}

// ---- The log. ----

bool HttpProcessor::IsLogged(int32_t topic) const {
  return GetReportRouter().HasTopic(topic);
}

void HttpProcessor::LogReport(const IReportMessageParams& message, int32_t topic) {
  LogForSession(session_.GetClientSession(), topic, message);
}

// Called when the headers have shown which user sends the request. A line that is no request is
// marked as refused: its text could look like a record of what a user has done.
void HttpProcessor::LogRequestLine() {
  const std::string line = std::exchange(unloggedLine_, {});
  if (!line.empty()) LogRequest(request_.method.empty() ? msg::RefusedLine : msg::HttpLine, line);
}

// Leaves out the session's user until the request is logged in: a proxy may have sent another
// user's request before it.
void HttpProcessor::LogRequest(uint32_t id, std::string_view text) {
  if (IsRequestLoggedOn()) return Log(topic::kHttps, id, text);
  if (!IsLogged(topic::kHttps)) return;
  VLogEvent event = MakeSessionEvent(session_.GetClientSession(), topic::kHttps,
                                     MakeMessage(id, /*session*/ "00000", text));
  event.SetSessionId(0);
  event.SetUserName(L"");
  PostLogEvent(event);
}

// Only the length is logged: the bytes hold passwords and tokens.
void HttpProcessor::Trace(const char* direction, const IBuffer& buffer) {
  if (GetDebugLevel() < kLevelOfDataTrace) return;
  Log(topic::kDebug, msg::HttpDebug,
      MakeMessage(msg::HttpDataTrace, direction,
                  std::to_string(buffer.GetDataLength()) + " bytes"));
}

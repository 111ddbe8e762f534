#pragma once

#include "httpsd/engine/HttpConnection.h"
#include "httpsd/engine/IHttpProcessorSink.h"
#include "httpsd/engine/RequestLine.h"
#include "httpsd/message/HttpData.h"
#include "httpsd/methods/IHttpExchange.h"

// Handles the requests of one HTTP/1.1 connection, one after the other: reads the request line and
// the headers, has a derived class answer, and reads the rest of the body.
//
// The socket is read only when the present request needs more data, and no request begins while
// many buffers wait to be sent. So a client can't fill the memory, whatever it sends or doesn't
// read.
//
// The connection is kept after a request, unless
// - the client asks to close it, the master ends or has a new configuration (Retire), or the rest
//   of the body isn't read: a browser still has more than 16 MiB to send, or the server can't tell
//   where the next request begins. IsLastRequest checks this before the head of the answer is
//   sent, which tells the client;
// - the answer fails in its middle, or closes the connection itself: after a log-out, with a
//   redirect to HTTPS, and with some errors (AfterError::Close);
// - the client ends its side, or is idle for too long (HttpsClientSession::GetIdleLimit).
class HttpProcessor : public virtual IHttpExchange, private IHttpConnectionSink {
 public:
  HttpProcessor(IHttpProcessorSink& session, ISocket* socket);
  virtual ~HttpProcessor();

  enum class Mode { Serve, Refuse };  // Refuse: the client gets 503 before it asks anything
  struct Tls {
    CertificatePointer certificate;  // without one the connection is closed
    uint32_t flags;
  };
  void Start(Mode mode, const std::optional<Tls>& tls);
  // Called at time-outs, and if this process gets SIGTERM. A request that has no answer yet gets
  // 408.
  void Disconnect();
  // To be called when the master ends or has a new configuration: the connection closes after the
  // request that is under way. With `awaitsFirst`, a client that hasn't sent any request yet may
  // still send one.
  void Retire(bool awaitsFirst);

  uint64_t GetIdleSeconds() const;
  virtual std::optional<uint32_t> GetIdleTimeout();  // in seconds, if there is one
  // Called for each log event of the session before it is written. May change its topic.
  virtual void AdjustLogEvent(VLogEvent&) const {}

  // IReportingSink
  bool IsBodyAllowed() const override { return request_.method != "HEAD"; }
  bool IsBrowser() const override { return isBrowser_; }  // by the last request's User-Agent
  bool GetsBasicChallenge() const override {
    return headers_.GetsBasicChallenge(request_.target.query);
  }
  bool IsSecure() const override { return isSecure_; }
  std::optional<std::string> ReadIndexPage() override { return {}; }
  uint32_t GetSessionId() const override { return session_.GetClientSession().GetSessionId(); }
  int GetDebugLevel() const override { return session_.GetDebugLevel(); }
  bool IsLogged(int32_t topic) const override;
  void LogReport(const IReportMessageParams& message, int32_t topic) override;
  void SendErrorResponse(const ErrorResponse& response) override;

  // IHttpExchange
  const HttpHeaders& GetRequestHeaders() const override { return headers_; }
  const std::string& GetRequestQuery() const override { return request_.target.query; }
  void SendPacket(HttpPacket packet, std::string_view more = {}) override;
  void SendBuffer(IBuffer* buffer) override;
  bool CanSend() const override;
  void CompleteResponse() override;
  void CloseConnection() override { connection_->CloseAfterWrites(); }
  void HoldInput() override { ++holds_; }
  void ReleaseInput() override;

 protected:
  // ---- What a derived class adds. ----
  virtual void OnRequestHead() {}
  // Called after OnRequestHead, and again whenever more of the body has come, until the response is
  // complete. Returns false if the method is unknown.
  virtual bool OnRequest(const RequestLine& request, HttpData& data) = 0;
  virtual void OnWriteCompleted() {}
  virtual void OnResponseComplete() {}  // also called if the connection ends before that
  virtual void OnRequestFinished() {}   // after OnResponseComplete, when all of the body was read
  virtual void OnConnectionClosed() {}
  virtual bool AnswersTimeout(bool isRequestUnderWay) const = 0;  // whether the client gets a 408
  virtual bool IsLoggedOn() const { return false; }
  // Whether the request presents the log-in of the connection.
  virtual bool IsRequestLoggedOn() const { return false; }

  // ---- What a derived class uses. ----
  const RequestLine& GetRequest() const { return request_; }
  void UpdateBandwidthLimit(std::function<void()> done) {
    connection_->UpdateBandwidthLimit(std::move(done));
  }
  void RefuseMethod(AfterError after);

  IHttpProcessorSink& session_;

 private:
  enum class Phase { RequestLine, Headers, Response };  // Response: the body is read, too

  // IHttpConnectionSink
  void OnConnected(ISocketCredentials* credentials) override;
  void OnReceived(const IBuffer& buffer) override;
  void OnWritten() override;
  SocketPointer LimitBandwidth(ISocket* socket) override { return session_.LimitBandwidth(socket); }
  void OnClosed(const VReportMessageParams& reason) override;

  void Advance();
  // The steps of Advance. Each returns whether another may follow at once.
  bool TakeStep();
  bool ReadRequestLine();
  bool ReadHeaders();
  bool ContinueResponse();
  bool FinishRequest();

  void Dispatch();
  bool NeedsInput() const;
  bool IsRequestUnderWay() const;
  bool IsLastRequest() const;
  bool LeavesRestUnread() const;

  void Touch();
  void LogRequestLine();
  void LogRequest(uint32_t id, std::string_view text);
  void Trace(const char* direction, const IBuffer& buffer);

  const VUnknownPointer<HttpConnection> connection_;
  Mode mode_ = Mode::Serve;
  bool isSecure_ = false, isBrowser_ = false;
  VFileTime lastActivity_;
  size_t trickledBytes_ = 0;  // received since lastActivity_

  size_t holds_ = 0;
  bool isProcessing_ = false;
  bool hasNewInput_ = false, hasNewRoom_ = false;  // not told to the derived class yet

  Phase phase_ = Phase::RequestLine;
  std::string unloggedLine_;
  RequestLine request_;
  HttpHeaders headers_{*this, HttpHeaders::Kind::Request};
  HttpData data_{*this, headers_};
  bool isResponseBegun_ = false, isResponseComplete_ = false;
  bool isLastRequest_ = false;  // as the head of the response has told the client
  bool isRetired_ = false;
  bool awaitsFirst_ = true;  // no request has come yet, and Retire hasn't forbidden one
};

#pragma once

#include <functional>

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/system/VTime.h"
#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/VCertificate.h"

class IHttpConnectionSink {
 public:
  virtual void OnConnected(ISocketCredentials* credentials) = 0;  // null without TLS
  virtual void OnReceived(const IBuffer& buffer) = 0;
  virtual void OnWritten() = 0;
  virtual SocketPointer LimitBandwidth(ISocket* socket) = 0;  // null: there is no limit
  // Called once, after all others, and never inside a call of the owner.
  virtual void OnClosed(const VReportMessageParams& reason) = 0;

 protected:
  ~IHttpConnectionSink() = default;
};

namespace Interface {
class HttpConnection : public ISocketSink, public IShutdownSocketSink {};
}  // namespace Interface

// The bytes of one connection, with or without TLS, and its orderly end: what was sent is written,
// then the TLS alert, and the client gets a moment to close its side.
class HttpConnection final : public VUnknown<Interface::HttpConnection> {
 public:
  HttpConnection(IHttpConnectionSink& owner, ISocket* socket);
  void Abandon();  // the owner goes away

  void Start();
  void StartTls(OpenSSL::VCertificate& certificate, uint32_t flags);
  bool IsOpen() const { return state_ == State::Open; }

  // These do nothing unless the connection is open. There is one read at a time.
  bool IsReading() const { return isReading_; }
  void Read(IBuffer* buffer);
  void Write(IBuffer* buffer);
  size_t GetWritesInFlight() const { return writes_; }
  // Not to be called during a read. A throttle is replaced only when the writes that it holds back
  // have ended; `done` isn't called if the connection ends first.
  void UpdateBandwidthLimit(std::function<void()> done);

  void CloseAfterWrites();
  void Disconnect(uint32_t status);  // the same, but waits briefly for a client that doesn't read

 private:
  enum class State { Connecting, Open, Writing, ShuttingDown, Lingering, Closed };

  void OnConnect(void* context, SocketStatus status) override;
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnShutdown(SocketStatus status) override;

  void ShutDown();
  void Linger();
  void CloseWithin(uint32_t seconds);
  void Close(uint32_t status = 0);

  IHttpConnectionSink* owner_;
  const SocketPointer plain_;
  SslSocketPointer tls_;
  SocketPointer stream_;  // tls_ if there is one, else plain_
  SocketPointer socket_;  // stream_, or a throttle over it

  State state_ = State::Connecting;
  VReportMessageParams closeReason_;
  bool isReading_ = false, hasInputEnded_ = false;
  std::function<void()> onLimitUpdated_;
  size_t writes_ = 0;
  VUnknownPointer<IBuffer> discarded_;  // what is read while it lingers
  Deadline closeTimer_;
};

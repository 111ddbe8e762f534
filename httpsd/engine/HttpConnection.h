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
  // Returns a throttle over `socket`, or null if the user has no limit.
  virtual SocketPointer LimitBandwidth(ISocket* socket) = 0;
  // Called once, from the event loop. No other call follows.
  virtual void OnClosed(const VReportMessageParams& reason) = 0;

 protected:
  ~IHttpConnectionSink() = default;
};

namespace Interface {
class HttpConnection : public ISocketSink, public IShutdownSocketSink {};
}  // namespace Interface

// Reads and writes one connection, with or without TLS. At the end it sends the data that is left,
// then TLS's close alert, and gives the client a moment to close its side.
class HttpConnection final : public VUnknown<Interface::HttpConnection> {
 public:
  HttpConnection(IHttpConnectionSink& owner, ISocket* socket);
  void Abandon();  // closes, and no longer calls the owner

  void Start();
  void StartTls(OpenSSL::VCertificate& certificate, uint32_t flags);
  bool IsOpen() const { return state_ == State::Open; }

  // These do nothing unless the connection is open. There is one read at a time.
  bool IsReading() const { return isReading_; }
  void Read(IBuffer* buffer);
  void Write(IBuffer* buffer);
  size_t GetWritesInFlight() const { return writes_; }
  // Asks the owner for a new throttle, and calls `done` when it is in use. Not to be called during
  // a read. An old throttle first sends all that it has. If the connection ends meanwhile, `done`
  // isn't called.
  void UpdateBandwidthLimit(std::function<void()> done);

  void CloseAfterWrites();
  // Like CloseAfterWrites, but closes after some seconds if the client doesn't read.
  void Disconnect(uint32_t status);

 private:
  enum class State { Connecting, Open, Draining, ShuttingDown, Lingering, Closed };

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
  VUnknownPointer<IBuffer> discarded_;  // for input that is read and ignored while Lingering
  Deadline closeTimer_;
};

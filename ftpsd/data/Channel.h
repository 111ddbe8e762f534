#pragma once

#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/VCertificate.h"

// What has gone over the control connection and all data connections of a session.
struct Traffic {
  uint64_t bytesSent = 0, bytesReceived = 0;
  VFileTime lastActivity = VGetMonotonicTime();

  void Count(uint64_t sent, uint64_t received) {
    bytesSent += sent;
    bytesReceived += received;
    lastActivity = VGetMonotonicTime();
  }
};

namespace Interface {
class Channel : public ISocketSink, public IShutdownSocketSink, public ISslSocketSink {};
}  // namespace Interface

// A connection to the client with its layers: the system's socket, TLS over it once that was asked
// for, and a throttle on top while the user has a limit. Layers change only while no request is
// outstanding.
class Channel : public VUnknown<Interface::Channel> {
 public:
  ISocket& GetPlainSocket() const { return *plain_; }
  ISslSocket* GetTlsSocket() const { return tls_.Get(); }  // null before the first StartTls

  // Ends in OnConnect. The session of `resumable` may be resumed.
  void StartTls(OpenSSL::VCertificate& certificate, uint32_t flags,
                ISslSocket* resumable = nullptr);
  void SetThrottle(IWrapperSocket* throttle);  // null: none

 protected:
  explicit Channel(ISocket& socket);

  ISocket& GetSocket() const { return *top_; }
  // At once, without a close alert. Outstanding requests complete inside the call.
  void CloseSockets();

 private:
  void OnSslShutdown(void*, SocketStatus) override {}
  void OnCloseNotify() override {}  // the read that met it tells of the end too

  const SocketPointer plain_;
  SslSocketPointer tls_;
  SocketPointer top_;
};

#pragma once

#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/VCertificate.h"

// When the control connection or a data connection of a session last carried anything.
struct Activity {
  VFileTime last = VGetMonotonicTime();

  void Note() { last = VGetMonotonicTime(); }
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
  // Outstanding reads complete inside the call. What was written, and TLS's close alert, still go
  // out, unless it closes at once.
  void CloseBehindWrites();
  void CloseAtOnce();

 private:
  void OnShutdown(SocketStatus) override {}
  void OnSslShutdown(void*, SocketStatus) override {}
  void OnCloseNotify() override {}  // the read that met it tells of the end too

  const SocketPointer plain_;
  SslSocketPointer tls_;
  SocketPointer top_;
};

#pragma once

#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/VCertificate.h"

// When the session last sent a reply or moved data on a data connection. Commands don't count.
struct Activity {
  VFileTime last = VGetMonotonicTime();

  void Note() { last = VGetMonotonicTime(); }
};

namespace Interface {
class Channel : public ISocketSink, public IShutdownSocketSink, public ISslSocketSink {};
}  // namespace Interface

// A connection to the client with its layers: the system's socket, TLS over it after StartTls, and
// a throttle on top if the user's speed is limited. Layers may change only while no read or write
// is outstanding.
class Channel : public VUnknown<Interface::Channel> {
 public:
  ISocket& GetPlainSocket() const { return *plain_; }
  ISslSocket* GetTlsSocket() const { return tls_.Get(); }  // null before the first StartTls

  // Calls OnConnect after the handshake. The client may resume the TLS session of `resumable`.
  void StartTls(OpenSSL::VCertificate& certificate, uint32_t flags,
                ISslSocket* resumable = nullptr);
  void SetThrottle(IWrapperSocket* throttle);  // null: none

 protected:
  explicit Channel(ISocket& socket);

  ISocket& GetSocket() const { return *top_; }
  // Both call OnRead for an outstanding read before they return, unless a throttle holds it back.
  // Over TLS, CloseAfterWrites still sends what was written, and the close alert.
  void CloseAfterWrites();
  void CloseAtOnce();

 private:
  void OnShutdown(SocketStatus) override {}
  void OnSslShutdown(void*, SocketStatus) override {}
  void OnCloseNotify() override {}  // TLS's close alert also ends the outstanding read

  const SocketPointer plain_;
  SslSocketPointer tls_;
  SocketPointer top_;
};

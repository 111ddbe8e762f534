#pragma once

#include <string>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "keyassist/proxy/ProxySettings.h"

namespace Interface {
class VProxySocket : public ISocket, public ISocketSink {};
}  // namespace Interface

// What all sockets through a proxy have in common. To connect, the socket connects its inner socket
// to the proxy and has the proxy open a tunnel. From then on requests pass through, but reads first
// get what came along with the proxy's last reply. The caller's resolver sink is never called.
//
// It and the inner socket hold each other until Close.
class VProxySocket : public VUnknown<Interface::VProxySocket> {
 public:
  struct Route {
    const ProxySettings& settings;
    SocketPointer inner;
    IDeferredProcedureDispatcher* dispatcher;  // of the inner socket's loop
  };

  void Read(void* context, IBuffer* buffer) override;
  void Write(void* context, IBuffer* buffer) override;
  void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) override;
  void ReadFrom(void* context, IBuffer* buffer) override;
  void Close() override;

  void SetSink(ISocketSink* sink) override { sink_ = sink; }
  void SetListenSink(IListenSocketSink* sink) override { listenSink_ = sink; }
  SocketStatus Create(IInternetAddress*) override { return CheckConfiguration(); }
  SocketStatus Bind(void*, IInternetAddress*) override { return EOPNOTSUPP; }
  SocketStatus Listen(int) override { return EOPNOTSUPP; }
  void Accept(void* context) override;
  void Connect(void* context, IInternetAddress* address) override;
  void ConnectToHost(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override;
  void ConnectByName(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink*) override;

  SocketStatus Shutdown(int how) override;
  SocketStatus SetInheritable(bool inheritable) override;
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level) override;
  SocketStatus GetOption(int option, void* value, socklen_t* length, int level) override;
  SocketStatus GetPeerAddress(IInternetAddress** out) override;
  SocketStatus GetLocalAddress(IInternetAddress** out) override;

 protected:
  explicit VProxySocket(const Route& route);

  // ---- The exchange with the proxy: each step ends in Send, Receive or EndExchange. ----
  virtual SocketStatus CheckConfiguration() const = 0;
  virtual SocketStatus SetTarget(const VString& host, uint16_t port) = 0;  // may refuse it
  virtual void OnProxyConnected(SocketStatus status) = 0;
  virtual void OnSent(SocketStatus status) = 0;
  virtual void ProcessReceived() = 0;  // received_, which may be empty
  virtual void ReportOutcome(SocketStatus status);

  void Send(std::string_view bytes);
  void Receive();
  void EndExchange(SocketStatus status);  // 0: the tunnel is open

  const ProxySettings settings_;
  VUnknownPointer<ISocketSink> sink_;
  VUnknownPointer<IListenSocketSink> listenSink_;
  void* context_ = nullptr;  // of the request that began the exchange
  std::string received_;     // from the proxy, and not yet taken off by the exchange or the caller

 private:
  enum class State { Idle, Exchanging, Established };

  // ISocketSink, of the inner socket
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;

  bool IsOpen() const { return inner_ && state_ == State::Established; }
  template <class Dpc>
  void Defer(void* context, SocketStatus status, IBuffer* buffer);

  SocketPointer inner_;  // until Close
  const VUnknownPointer<IDeferredProcedureDispatcher> dispatcher_;
  State state_ = State::Idle;
};

#pragma once

#include "Library/VUtils/net/VListenSocket.h"
#include "server/interfaces/IClientSession.h"
#include "ssh/connection/TcpChannel.h"

namespace Interface {
class RemoteForward : public IListenSocketSink, public SSH2::ITcpChannelSink {};
}  // namespace Interface

// One port on which the server listens for a client, on one address or more.
class RemoteForward final : public VUnknown<Interface::RemoteForward> {
 public:
  // `host` is the client's own text, by which the client recognises the forward.
  RemoteForward(IClientSession& session, SSH2::IPacketPump& pump, const VString& host)
      : session_(SessionPointer::Retain(&session)), pump_(pump), host_(host) {}

  // Call this within RunAsUser: not every user may listen on every port. Port 0 stands for any free
  // one. False, with the cause in the last error, if no address can be listened on.
  bool Listen(const std::vector<AddressPointer>& addresses, uint16_t port);
  void Close();

  const VString& GetHost() const { return host_; }
  uint16_t GetPort() const { return port_; }

 private:
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override;
  void OnOpenFailed(SSH2::TcpChannel& channel, uint32_t message,
                    const wchar_t* description) override;
  void ListenAt(IInternetAddress& address);  // on failure, the cause is in the last error

  const SessionPointer session_;
  SSH2::IPacketPump& pump_;
  const VString host_;
  uint16_t port_ = 0;
  std::vector<VUnknownPointer<VListenSocket>> listeners_;
};

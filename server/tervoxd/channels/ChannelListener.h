#pragma once

#include "Library/VUtils/net/VListenSocket.h"
#include "server/interfaces/IClientSession.h"
#include "ssh/connection/TcpChannel.h"

namespace Interface {
class ChannelListener : public IListenSocketSink, public SSH2::ITcpChannelSink {};
}  // namespace Interface

// Listens for a user's programs that want the client's X display or agent. Each of their
// connections becomes a channel to the client.
class ChannelListener final : public VUnknown<Interface::ChannelListener> {
 public:
  using Offer = std::function<void(SSH2::TcpChannel& channel, ISocket& socket,
                                   const IInternetAddress& program)>;

  // `offer` sends the channel's open request, with the fields of its type.
  ChannelListener(IClientSession& session, SSH2::IPacketPump& pump, Offer offer)
      : session_(SessionPointer::Retain(&session)), pump_(pump), offer_(std::move(offer)) {}

  bool Listen(IInternetAddress& address);  // false with the cause in the last error
  void Close();

 private:
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* program) override;
  void OnOpenFailed(SSH2::TcpChannel& channel, uint32_t message,
                    const wchar_t* description) override;

  const SessionPointer session_;
  SSH2::IPacketPump& pump_;
  const Offer offer_;
  std::vector<VUnknownPointer<VListenSocket>> sockets_;
};

#pragma once

#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/reports/VReportMessageParams.h"
#include "server/interfaces/IClientSession.h"

// Listens on the port that the reply to PASV or EPSV names, and accepts one connection.
class PassiveListener final : public VUnknown<IListenSocketSink> {
 public:
  using Accepted = std::function<void(SocketStatus status, ISocket* socket, IInternetAddress* local,
                                      IInternetAddress* peer)>;

  explicit PassiveListener(Accepted accepted) : accepted_(std::move(accepted)) {}

  // Listens on the next free port of the configured range, or on any port if there is no range.
  // Returns the address, or null with the reason in `error`.
  AddressPointer Open(const IClientSession& session, VReportMessageParams& error);
  void Close();

 private:
  AddressPointer Listen(const IInternetAddress& host, uint16_t port, VReportMessageParams& error);
  void OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override;

  const Accepted accepted_;
  VUnknownPointer<VListenSocket> socket_;
};

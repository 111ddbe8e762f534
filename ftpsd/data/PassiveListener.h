#pragma once

#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/reports/VReportMessageParams.h"
#include "server/interfaces/IClientSession.h"

// The port that a client is told by PASV or EPSV. It takes that client's connection, and no other.
class PassiveListener final : public VUnknown<IListenSocketSink> {
 public:
  using Accepted = std::function<void(SocketStatus status, ISocket* socket, IInternetAddress* local,
                                      IInternetAddress* peer)>;

  using Check = std::function<bool(const IInternetAddress& peer)>;

  PassiveListener(Check isClient, Accepted accepted)
      : isClient_(std::move(isClient)), accepted_(std::move(accepted)) {}

  // On the next free port of the configured range, or on any. The address that it listens on; null
  // with the reason in `error`.
  AddressPointer Open(const IClientSession& session, VReportMessageParams& error);
  void Close();

 private:
  AddressPointer Listen(const IInternetAddress& host, uint16_t port, VReportMessageParams& error);
  void OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override;

  const Check isClient_;
  const Accepted accepted_;
  VUnknownPointer<VListenSocket> socket_;
};

#include "ftpsd/data/PassiveListener.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "config/ServerConfig.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/daemon/ListenSockets.h"
#include "server/interfaces/IClientSession.h"

AddressPointer PassiveListener::Open(const IClientSession& session, VReportMessageParams& error) {
  Close();
  const auto config = GetServerConfig();
  const uint16_t minimum = config->FTPSPassivePortRangeMinimum;
  const uint16_t maximum = config->FTPSPassivePortRangeMaximum;
  const AddressPointer host = session.GetServerAddress();
  if (!config->FTPSEnablePassivePortRange || minimum == 0 || minimum > maximum) {
    return Listen(*host, /*any*/ 0, error);
  }
  for (int left = maximum - minimum + 1; left > 0; --left) {
    const AddressPointer address = Listen(*host, config->NextPassivePort(), error);
    if (address) return address;
  }
  error.Reset(msg::FtpNoPassivePort);
  error.With(std::to_string(minimum)).With(std::to_string(maximum));
  return {};
}

AddressPointer PassiveListener::Listen(const IInternetAddress& host, uint16_t port,
                                       VReportMessageParams& error) {
  socket_ = CreateListenSocket(*this, nullptr, *WithPort(host, port), /*backlog=*/1,
                               GetServerConfig()->KeepAlive, error);
  AddressPointer address;
  if (socket_ && !socket_->GetLocalAddress(address.Receive())) Close();
  return address;
}

void PassiveListener::Close() {
  if (const auto socket = std::exchange(socket_, {})) socket->Close();
}

void PassiveListener::OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress* local,
                               IInternetAddress* peer) {
  if (!socket_) return;  // it is being closed
  Close();
  accepted_(status, socket, local, peer);
}

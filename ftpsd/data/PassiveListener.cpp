#include "ftpsd/data/PassiveListener.h"

#include <chrono>
#include <thread>

#include "Library/VUtils/net/InternetAddress.h"
#include "config/ServerConfig.h"
#include "ftpsd/data/PassivePorts.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/daemon/ListenSockets.h"
#include "server/session/CommonClientSession.h"

static size_t GetOwner(const IClientSession& session) {
  return std::hash<std::wstring_view>()(session.GetUser()->GetDisplayName());
}

AddressPointer PassiveListener::Open(const IClientSession& session, VReportMessageParams& error) {
  Close();
  const auto config = GetServerConfig();
  const uint16_t minimum = config->FTPSPassivePortRangeMinimum;
  const uint16_t maximum = config->FTPSPassivePortRangeMaximum;
  if (!config->FTPSEnablePassivePortRange ||
      !CommonClientSession::ValidatePortRange(minimum, maximum, error)) {
    return Listen(*session.GetServerAddress(), /*any*/ 0, error);
  }
  const AddressPointer address = OpenInRange(session, minimum, maximum);
  if (!address) {
    error.Reset(msg::FtpNoPassivePort);
    error.With(std::to_string(minimum)).With(std::to_string(maximum));
    return {};
  }
  portOfRange_ = address->GetPort();
  LookForClaim(GetOwner(session));
  return address;
}

AddressPointer PassiveListener::OpenInRange(const IClientSession& session, uint16_t minimum,
                                            uint16_t maximum) {
  constexpr std::chrono::milliseconds kPause(100);
  const AddressPointer host = session.GetServerAddress();
  VReportMessageParams ignored;
  for (const bool isOnlyChoice : {false, true}) {
    for (int left = maximum - minimum + 1; left > 0; --left) {
      const uint16_t port = GetServerConfig()->NextPassivePort();
      if (passive_ports::IsWaitedOn(port) != isOnlyChoice) continue;
      if (passive_ports::IsKeptForAnother(port)) continue;
      if (const AddressPointer address = Listen(*host, port, ignored)) return address;
    }
  }
  const uint16_t claimed = passive_ports::Claim(GetOwner(session), minimum, maximum);
  for (auto left = passive_ports::kLongestWait; claimed != 0 && left > kPause; left -= kPause) {
    std::this_thread::sleep_for(kPause);  // this client alone waits
    if (const AddressPointer address = Listen(*host, claimed, ignored)) return address;
  }
  return {};
}

// Another session may have waited on the same port of another address, and be known there until
// now.
void PassiveListener::LookForClaim(size_t owner) {
  passive_ports::Add(portOfRange_, owner);
  nextLook_.Set(1, [this, owner] {
    if (!passive_ports::IsClaimed(portOfRange_)) return LookForClaim(owner);
    Close();
    accepted_(ETIMEDOUT, nullptr, nullptr, nullptr);
  });
}

AddressPointer PassiveListener::Listen(const IInternetAddress& host, uint16_t port,
                                       VReportMessageParams& error) {
  constexpr int kBacklog = 16;  // others may come before the client
  socket_ = CreateListenSocket(*this, nullptr, *WithPort(host, port), kBacklog,
                               /*keepAlive=*/false, error);
  AddressPointer address;
  if (socket_ && !socket_->GetLocalAddress(address.Receive())) Close();
  return address;
}

void PassiveListener::Close() {
  nextLook_.Cancel();
  if (const uint16_t port = std::exchange(portOfRange_, 0)) passive_ports::Remove(port);
  if (const auto socket = std::exchange(socket_, {})) socket->Close();
}

void PassiveListener::OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress* local,
                               IInternetAddress* peer) {
  if (!socket_) return;  // it is being closed
  if (status == 0 && !isClient_(*peer)) return socket->Close();
  Close();
  accepted_(status, socket, local, peer);
}

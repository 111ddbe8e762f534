#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/transport/IPacketPump.h"

class RemoteForward;

// The ports on which the server listens for a client: «ssh -R». Each connection to them becomes a
// channel. They close with the session.
class RemoteForwards {
 public:
  RemoteForwards(IClientSession& session, SSH2::IPacketPump& pump);
  ~RemoteForwards();
  RemoteForwards(const RemoteForwards&) = delete;
  RemoteForwards& operator=(const RemoteForwards&) = delete;

  // Answer the requests «tcpip-forward» and «cancel-tcpip-forward».
  void Add(SSH2::SSHPacket& request, bool wantReply);
  void Cancel(SSH2::SSHPacket& request, bool wantReply);

 private:
  struct Place;

  VUnknownPointer<RemoteForward> Listen(SSH2::SSHPacket& request, Place& place);
  void Reply(bool isWanted, uint8_t number, uint32_t port = 0);

  IClientSession& session_;
  SSH2::IPacketPump& pump_;
  std::vector<VUnknownPointer<RemoteForward>> forwards_;
};

#pragma once

#include <memory>

#include "server/tervoxd/channels/ChannelListener.h"

// The client's SSH agent for the programs of one session channel: a socket in a folder that only
// the user can enter. Both are removed with this object.
class AgentForwarding {
 public:
  // Null on failure, which is logged.
  static std::unique_ptr<AgentForwarding> Start(IClientSession& session, SSH2::IPacketPump& pump);
  ~AgentForwarding();
  AgentForwarding(const AgentForwarding&) = delete;
  AgentForwarding& operator=(const AgentForwarding&) = delete;

  // The value of SSH_AUTH_SOCK.
  const VString& GetPath() const { return path_; }

 private:
  AgentForwarding(IClientSession& session, SSH2::IPacketPump& pump);
  bool MakeFolder();
  bool Listen();

  IClientSession& session_;
  const VUnknownPointer<ChannelListener> listener_;
  VString folder_, path_;
};

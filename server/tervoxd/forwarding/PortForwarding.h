#pragma once

#include "ssh/connection/TcpChannel.h"

class RemoteForwards;

// A session that keeps the ports on which the server listens for its client.
class IPortForwarder {
 public:
  virtual ~IPortForwarder() = default;
  virtual RemoteForwards& GetRemoteForwards() = 0;
};

// Lets clients forward ports, as far as access lists and filters allow: «ssh -L», «-D», «-W», «-R».
// Every session is an IPortForwarder.
void RegisterPortForwarding();

// Applies "Port Forward Receive Window" and the other options for a forward's buffers.
void ApplyForwardingSettings(SSH2::TcpChannel& channel);

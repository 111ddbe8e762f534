#pragma once

#include "ssh/connection/TcpChannel.h"

class RemoteForwards;

// A session that keeps the ports on which the server listens for its client.
class IPortForwarder {
 public:
  virtual ~IPortForwarder() = default;
  virtual RemoteForwards& GetRemoteForwards() = 0;
};

// Lets clients forward ports, as far as access lists and filters go: «ssh -L», «-D», «-W» and «-R».
// Every session is an IPortForwarder.
void RegisterPortForwarding();

// What "Port Forward Receive Window" and its neighbours say.
void ApplyForwardingSettings(SSH2::TcpChannel& channel);

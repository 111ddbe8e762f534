#pragma once

#include "ssh/packet/SSH1Messages.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH1 {

using SSH2::SSHPacket;
using SSH2::SSHPacketPointer;

// What the services of SSH-1 need of their transport beyond those of SSH-2.
class IPacketPump : public SSH2::IPacketPump {
 public:
  // SSH-1 has no windows: a channel that can't take more stops the whole connection. No packet is
  // dispatched until each hold is released.
  virtual void HoldInput() = 0;
  virtual void ReleaseInput() = 0;
  virtual void EnableCompression() = 0;                // both ways, from the next packet on
  virtual uint32_t GetAuthenticationMask() const = 0;  // the server's methods, a bit each

  int GetProtocolVersion() const final { return 1; }
  bool SendsUtf8() const final { return false; }
  uint32_t GetCapabilities() const final { return kDefault; }
  void StartDelayedCompression() final {}
  void SetClientFlag() final {}
};

}  // namespace SSH1

#pragma once

#include "ssh/packet/SSHPacket.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// What runs on a transport: the user authentication, then the connection. One at a time.
class Service : public VUnknown<IUnknown> {
 public:
  virtual void Start() = 0;  // called once SERVICE_ACCEPT is sent or received
  // A message of number 50 or above, read from after its number. False: not known here.
  virtual bool OnPacket(SSHPacket& packet) = 0;
  // Called once, when the transport's owner wants to close. A busy service begins to end its work,
  // returns false, and calls IPacketPump::CloseQuietly when it is done.
  virtual bool IsIdle() = 0;
  virtual void OnTransportClosed(const IReportMessageParams& error) = 0;
};

// The process-wide services of servers, looked up when a transport has none of its own.
void RegisterServerService(const char* name, ServiceFactory factory);
VUnknownPointer<Service> CreateGlobalService(const char* name, IPacketPump& pump);
void ClearGlobalServiceMap();

}  // namespace SSH2

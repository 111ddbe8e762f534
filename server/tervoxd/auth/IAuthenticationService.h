#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/transport/IPacketPump.h"

class Authenticator;

// The log-in service, as the log-in methods see it. The verdict of a method that has been cancelled
// is ignored.
class IAuthenticationService {
 public:
  virtual ~IAuthenticationService() = default;
  virtual IClientSession& GetClientSession() const = 0;
  virtual SSH2::IPacketPump& GetPacketPump() = 0;
  virtual void AuthenticationSucceeded(Authenticator& method) = 0;
  virtual void AuthenticationFailed(Authenticator& method, bool countFailure) = 0;
  virtual VString GetContinueList() const = 0;  // the methods that the client may use next
  virtual bool IsKeyAwaited() const = 0;        // a key or ticket is required and still missing
};

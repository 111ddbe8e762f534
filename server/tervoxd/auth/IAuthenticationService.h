#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/transport/IPacketPump.h"

class IAuthenticator;

// What a log-in method asks of the service that runs it, until it is cancelled. A verdict counts
// only from the method that is at work; any other is ignored.
class IAuthenticationService {
 public:
  virtual ~IAuthenticationService() = default;
  virtual IClientSession& GetClientSession() const = 0;
  virtual SSH2::IPacketPump& GetPacketPump() = 0;
  // `accountChecked`: PAM has allowed the account already.
  virtual void AuthenticationSucceeded(IAuthenticator& method, bool accountChecked) = 0;
  virtual void AuthenticationFailed(IAuthenticator& method, bool countFailure) = 0;
  virtual VString GetContinueList() const = 0;  // the methods that can continue
  virtual bool IsKeyAwaited() const = 0;        // or a ticket, whatever the password
};

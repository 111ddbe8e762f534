#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/transport/IPacketPump.h"

class IAuthenticator;

// What a log-in method asks of the service that runs it. A verdict counts only from the method that
// is at work, and for the user and service for whom it began; any other is ignored.
class IAuthenticationService : public IUnknown {
 public:
  virtual IClientSession& GetClientSession() = 0;
  virtual SSH2::IPacketPump* GetPacketPump() = 0;  // null once the connection is gone
  // `accountChecked`: PAM has allowed the account already.
  virtual void AuthenticationSucceeded(IAuthenticator& method, bool accountChecked) = 0;
  virtual void AuthenticationFailed(IAuthenticator& method, bool countFailure) = 0;
  virtual VString GetContinueList() const = 0;  // the methods that can continue
};

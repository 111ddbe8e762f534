#pragma once

#include "Library/VUtils/objects/VUnknown.h"
#include "server/tervoxd/auth/IAuthenticationService.h"
#include "ssh/packet/SSHPacket.h"

// One request for a log-in method, at work for one session.
class IAuthenticator : public VUnknown<IUnknown> {
 public:
  // The request is read from after the method's name, in no-throw mode. It ends, now or later, in a
  // verdict, unless a message of the method goes on with the exchange.
  virtual void Authenticate(SSH2::SSHPacket& request, IUser& user) = 0;
  virtual bool HandleMethodMessage(SSH2::SSHPacket&) { return false; }  // false: unexpected
  // Called for every method, when the service has its verdict or wants none any more. Afterwards
  // nothing of the method uses the service, the user, his PAM session or the connection.
  virtual void Cancel() {}
  // Whether the client has sent a secret that is being checked. Timing can tell it the result, so
  // abandoning the request counts as a failure.
  virtual bool HasTakenGuess() const { return false; }
  // Asked after its success, when the session's configuration has become that of the user.
  virtual bool IsAllowedFor(IUser&) const { return true; }
  virtual const char* GetMethodName() const = 0;
};

using AuthenticatorPointer = VUnknownPointer<IAuthenticator>;

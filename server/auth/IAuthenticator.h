#pragma once

#include <functional>

#include "Library/VUtils/objects/VUnknown.h"
#include "server/auth/IAuthenticationService.h"
#include "ssh/packet/SSHPacket.h"

// One log-in method at work for one session.
class IAuthenticator : public VUnknown<IUnknown> {
 public:
  // A request, read from after the method's name and in no-throw mode. It ends, now or later, in a
  // verdict, unless a message of the method goes on with the exchange.
  virtual void Authenticate(SSH2::SSHPacket& request, IUser& user) = 0;
  virtual bool HandleMethodMessage(SSH2::SSHPacket&) { return false; }  // 54 to 79; false: not due
  virtual bool IsPersistent() const { return false; }  // also serves the method's next request
  // No verdict is wanted any more. Afterwards nothing of the method uses the user, his PAM session
  // or the connection.
  virtual void Cancel() {}
  virtual const char* GetMethodName() const = 0;
};

using AuthenticatorPointer = VUnknownPointer<IAuthenticator>;
using AuthenticatorFactory =
    std::function<AuthenticatorPointer(IAuthenticationService& service, const char* method)>;

// Filled while the daemon starts; clients see the methods in this order. The later of two for a
// name takes the earlier one's place.
void RegisterAuthenticatorFactory(const char* method, AuthenticatorFactory factory);

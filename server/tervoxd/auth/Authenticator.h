#pragma once

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/IAuthenticationService.h"
#include "ssh/packet/SSHPacket.h"

// A log-in method, serving one request of a client.
class Authenticator : public VUnknown<IUnknown> {
 public:
  explicit Authenticator(IAuthenticationService& service) : service_(service) {}

  // `request` is in no-throw mode, and the method's own fields are next to be read. The method
  // gives the service a verdict, now or later, or goes on by sending a message of its own.
  virtual void Authenticate(SSH2::SSHPacket& request, IUser& user) = 0;
  // False if the message is a protocol error.
  virtual bool HandleMethodMessage(SSH2::SSHPacket&) { return false; }
  // Called for every method, after its verdict or if the service no longer waits for one.
  // Afterwards the method uses neither the service nor the user, the PAM session or the connection.
  virtual void Cancel() {}
  // Whether the client has sent a secret that is being checked. If the client then abandons the
  // request, that counts as a failure: the time that the check took may have told it the result.
  virtual bool HasTakenGuess() const { return false; }
  // Asked after the method has succeeded, once the user's sub-configuration is in force.
  virtual bool IsAllowedFor(IUser&) const { return true; }
  virtual const char* GetMethodName() const = 0;

 protected:
  IClientSession& GetSession() const { return service_.GetClientSession(); }

  template <class... Texts>
  void Log(uint32_t id, const Texts&... texts) const {
    LogForSession(GetSession(), topic::kAuthentication, id, texts...);
  }

  IAuthenticationService& service_;
};

using AuthenticatorPointer = VUnknownPointer<Authenticator>;

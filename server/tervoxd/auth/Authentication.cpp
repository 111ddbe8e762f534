#include "server/tervoxd/auth/Authentication.h"

#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/AuthenticationService.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/tervoxd/auth/PamAuthenticator.h"
#include "server/tervoxd/auth/PasswordAuthenticator.h"
#include "server/tervoxd/auth/PublicKeyAuthenticator.h"

void RegisterAuthenticationService() {
  SSH2::RegisterServerService("ssh-userauth",
                              [](SSH2::IPacketPump& pump) -> VUnknownPointer<SSH2::Service> {
                                return MakeObject<AuthenticationService>(pump);
                              });
}

namespace {

// "none" always fails. The answer tells the client which methods there are. Normally
// "Authentications Allowed" doesn't list "none", and AuthenticationService gives the same answer
// without this class.
class NoneAuthenticator final : public Authenticator {
 public:
  using Authenticator::Authenticator;

  void Authenticate(SSH2::SSHPacket&, IUser& user) override {
    Log(msg::MethodNoneReceived, user.GetDisplayName(), service_.GetContinueList());
    service_.AuthenticationFailed(*this, /*countFailure=*/false);
  }
  const char* GetMethodName() const override { return "none"; }
};

}  // namespace

template <class Method>
static AuthenticatorPointer Create(IAuthenticationService& service, const char*) {
  return MakeObject<Method>(service);
}

void RegisterAuthenticators() {
  RegisterAuthenticatorFactory("publickey", Create<PublicKeyAuthenticator>);
  RegisterAuthenticatorFactory("password", Create<PasswordAuthenticator>);
  RegisterAuthenticatorFactory("keyboard-interactive", Create<PamAuthenticator>);
  RegisterAuthenticatorFactory("none", Create<NoneAuthenticator>);
}

#include "keyassist/ssh1/ClientTransport.h"

#include "keyassist/ssh1/auth/AuthenticationService.h"
#include "keyassist/ssh1/transport/Transport.h"
#include "ssh/client/ClientLogin.h"

static VUnknownPointer<SSH2::Service> CreateLogIn(SSH1::IPacketPump& pump) {
  SSH2::IAuthenticatorUI* ui = SSH2::GetAuthenticatorUI(pump);
  if (!ui) return {};
  return MakeObject<SSH1::AuthenticationService>(pump, *ui);
}

SSH2::TransportPointer CreateSSH1ClientTransport() {
  return MakeObject<SSH1::Transport>(CreateLogIn);
}

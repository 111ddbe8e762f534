#pragma once

#include "keyassist/ssh1/auth/Authenticator.h"

namespace SSH1 {

// Asks for a GSSAPI log-in and takes the server's yes or no. No tokens are exchanged.
class AuthenticatorGssapi final
    : public VUnknown<AuthenticatorWith<SSH2::IMethodUI, SSH2::IAuthenticator>> {
 public:
  using VUnknown::VUnknown;

  void Start() override { Send(SSHPacket::Message(SSH_CMSG_AUTH_GSSAPI)); }
  void OnFailure() override { NextMethod(); }
};

}  // namespace SSH1

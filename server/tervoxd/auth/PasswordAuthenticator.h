#pragma once

#include "server/tervoxd/auth/AuthenticatorBase.h"

// "password". Whoever wants to change it on the way is refused.
class PasswordAuthenticator final : public AuthenticatorBase {
 public:
  using AuthenticatorBase::AuthenticatorBase;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  const char* GetMethodName() const override { return "password"; }
};

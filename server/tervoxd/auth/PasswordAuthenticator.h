#pragma once

#include "server/tervoxd/auth/AuthenticatorBase.h"

// "password". Requests that also change the password are refused.
class PasswordAuthenticator final : public AuthenticatorBase {
 public:
  using AuthenticatorBase::AuthenticatorBase;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  const char* GetMethodName() const override { return "password"; }
};

#pragma once

#include "server/tervoxd/auth/Authenticator.h"

// "password". Requests that also change the password are refused.
class PasswordAuthenticator final : public Authenticator {
 public:
  using Authenticator::Authenticator;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  const char* GetMethodName() const override { return "password"; }
};

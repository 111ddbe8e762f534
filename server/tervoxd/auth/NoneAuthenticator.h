#pragma once

#include "server/tervoxd/auth/AuthenticatorBase.h"

// "none" always fails. The answer tells the client which methods there are.
class NoneAuthenticator final : public AuthenticatorBase {
 public:
  using AuthenticatorBase::AuthenticatorBase;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  const char* GetMethodName() const override { return "none"; }
};

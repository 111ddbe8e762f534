#pragma once

#include "server/tervoxd/auth/AuthenticatorBase.h"

// "none" never logs anybody in: it tells the client which methods can.
class NoneAuthenticator final : public AuthenticatorBase {
 public:
  using AuthenticatorBase::AuthenticatorBase;

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  const char* GetMethodName() const override { return "none"; }
};

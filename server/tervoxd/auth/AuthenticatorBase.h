#pragma once

#include "server/session/Loggable.h"
#include "server/tervoxd/auth/IAuthenticator.h"

// The name under which the daemon deals with PAM.
inline constexpr wchar_t kPamService[] = L"tervoxd";

// What all methods have in common.
class AuthenticatorBase : public IAuthenticator, protected Loggable {
 public:
  explicit AuthenticatorBase(IAuthenticationService& service) : service_(service) {}

 protected:
  IClientSession& GetLogSession() const override { return service_.GetClientSession(); }

  IAuthenticationService& service_;
};

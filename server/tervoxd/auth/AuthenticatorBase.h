#pragma once

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/IAuthenticator.h"

// What all methods have in common.
class AuthenticatorBase : public IAuthenticator {
 public:
  explicit AuthenticatorBase(IAuthenticationService& service) : service_(service) {}

 protected:
  IClientSession& GetSession() const { return service_.GetClientSession(); }

  template <class... Texts>
  void Log(uint32_t id, const Texts&... texts) const {
    LogForSession(GetSession(), topic::kAuthentication, id, texts...);
  }

  IAuthenticationService& service_;
};

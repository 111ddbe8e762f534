/*
 * Keeps the service that a log-in method reports to, and gives derived methods the client's
 * session and a log tied to that session and the authentication topic.
 */
#pragma once

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/auth/IAuthenticator.h"

// The base of all log-in methods.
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

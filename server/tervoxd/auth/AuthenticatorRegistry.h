#pragma once

#include <functional>
#include <vector>

#include "server/tervoxd/auth/Authenticator.h"

using AuthenticatorFactory =
    std::function<AuthenticatorPointer(IAuthenticationService& service, const char* method)>;

struct RegisteredMethod {
  VString name;
  AuthenticatorFactory create;
};

// Called while the daemon starts. Clients see the methods in the order of these calls. A second
// factory for a name replaces the first.
void RegisterAuthenticatorFactory(const char* method, AuthenticatorFactory factory);
const std::vector<RegisteredMethod>& GetRegisteredMethods();

bool IsMethodAllowed(const VString& method, const KovelConfig& config);
// Null if the method isn't known, or not allowed in the session.
AuthenticatorPointer CreateAuthenticator(const VString& method, IAuthenticationService& service);

#pragma once

#include <functional>
#include <vector>

#include "server/tervoxd/auth/IAuthenticator.h"

using AuthenticatorFactory =
    std::function<AuthenticatorPointer(IAuthenticationService& service, const char* method)>;

struct RegisteredMethod {
  VString name;
  AuthenticatorFactory create;
};

// Filled while the daemon starts; clients see the methods in this order. The later of two for a
// name takes the earlier one's place.
void RegisterAuthenticatorFactory(const char* method, AuthenticatorFactory factory);
const std::vector<RegisteredMethod>& GetRegisteredMethods();

bool IsMethodAllowed(const VString& method, const KovelConfig& config);
// Null for a method that isn't known or not allowed in the session.
AuthenticatorPointer CreateAuthenticator(const VString& method, IAuthenticationService& service);

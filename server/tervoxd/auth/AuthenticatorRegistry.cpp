/*
 * Holds one list of log-in methods for the whole process, from which sessions create their
 * authenticators by name. Registration fills the list, and creation looks a name up and checks the
 * session's configuration before it calls the factory.
 */
#include "server/tervoxd/auth/AuthenticatorRegistry.h"

#include <algorithm>

static std::vector<RegisteredMethod>& GetMethods() {
  // Built on the first call, so the list exists however early a factory is registered.
  static std::vector<RegisteredMethod> methods;
  return methods;
}

static auto FindMethod(const VString& name) {
  return std::ranges::find(GetMethods(), name, &RegisteredMethod::name);
}

void RegisterAuthenticatorFactory(const char* method, AuthenticatorFactory factory) {
  const auto known = FindMethod(method);
  if (known == GetMethods().end()) {
    GetMethods().push_back({method, std::move(factory)});
  } else {
    // Only the factory changes, so the method keeps its place in the order.
    known->create = std::move(factory);
  }
}

const std::vector<RegisteredMethod>& GetRegisteredMethods() {
  return GetMethods();
}

bool IsMethodAllowed(const VString& method, const KovelConfig& config) {
  if (method == "gssapi" && !config.EnableDeprecatedGssapi) return false;
  return config.AuthenticationsAllowed->Find(VUnicodeString(method).c_str()) != VStringArray::npos;
}

AuthenticatorPointer CreateAuthenticator(const VString& method, IAuthenticationService& service) {
  const auto known = FindMethod(method);
  if (known == GetMethods().end()) return {};
  if (!IsMethodAllowed(method, *service.GetClientSession().GetConfig())) return {};
  return known->create(service, method.c_str());
}

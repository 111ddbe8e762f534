/*
 * Gives each log-in test a fresh server configuration and lets it decide when a GSSAPI method
 * succeeds or fails. The methods are registered once for a suite; when the service starts one, the
 * new HeldMethod puts itself into `latest`, and the test reports a verdict through its `service_`.
 */
#pragma once

#include <gtest/gtest.h>

#include "server/interfaces/ServerMessages.h"
#include "server/session/SessionMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/Authentication.h"
#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/users/UserMessages.h"
#include "ssh/gssapi/GssapiLogin.h"
#include "tests/server/tervoxd/auth/LoginClient.h"
#include "tests/support/TemporaryFolder.h"

// A method that waits for the test's verdict.
class HeldMethod final : public Authenticator {
 public:
  HeldMethod(IAuthenticationService& service, const char* name)
      : Authenticator(service), name_(name) {
    // Takes a reference, so the method stays alive after the service has let go of it.
    latest = this;
  }

  static inline VUnknownPointer<HeldMethod> latest;
  using Authenticator::service_;
  bool isCancelled = false;

  void Authenticate(SSH2::SSHPacket&, IUser&) override {}
  bool HandleMethodMessage(SSH2::SSHPacket& message) override {
    return message.GetMessageNumber() == SSH2::SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE;
  }
  void Cancel() override { isCancelled = true; }
  const char* GetMethodName() const override { return name_.c_str(); }

 private:
  const VString name_;
};

// Clients that log in under one configuration. `HeldMethod` stands in for the GSSAPI methods.
class LoginTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    CarryMessages({kAuthMessages, kServerMessages, kSessionMessages, kSshMessages, kUserMessages});
    RegisterAuthenticators();
    // Comes after RegisterAuthenticators, so that these factories replace any registered under the
    // same names.
    for (const char* const name : {"gssapi-keyex", "gssapi-with-mic"}) {
      RegisterAuthenticatorFactory(
          name, [](IAuthenticationService& service, const char* method) -> AuthenticatorPointer {
            return MakeObject<HeldMethod>(service, method);
          });
    }
  }
  LoginTest() { SetServerConfig(config); }
  ~LoginTest() override {
    // `latest` is static: left alone, it would carry a method of this test's service into the next
    // test.
    HeldMethod::latest.Release();
    SetServerConfig(nullptr);
  }

  static void Allow(KovelConfig& config, VStringArray methods) {
    config.AuthenticationsAllowed.SetValue(std::move(methods));
  }

  const TemporaryFolder folder;
  const FakeServer server;
  const std::shared_ptr<KovelConfig> config = std::make_shared<KovelConfig>();
};

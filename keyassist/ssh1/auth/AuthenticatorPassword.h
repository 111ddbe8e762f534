#pragma once

#include "keyassist/ssh1/auth/Authenticator.h"
#include "ssh/client/IPasswordUI.h"

namespace SSH1 {

// Sends passwords until one is right or the UI gives up. SSH-1 can't change one.
class AuthenticatorPassword final
    : public VUnknown<AuthenticatorWith<SSH2::IPasswordUI, SSH2::IAuthenticatorPassword>> {
 public:
  using VUnknown::VUnknown;

  void Start() override;
  void OnFailure() override;
  void SubmitPassword(const wchar_t* user, const wchar_t* password) override;
  void SubmitPasswordChange(const wchar_t*, const wchar_t*, const wchar_t*) override {}
};

}  // namespace SSH1

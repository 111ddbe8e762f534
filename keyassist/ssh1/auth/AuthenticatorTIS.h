#pragma once

#include "keyassist/ssh1/auth/Authenticator.h"
#include "ssh/client/IKeyboardInteractiveUI.h"

namespace SSH1 {

// One challenge of the server and the user's response, once.
class AuthenticatorTIS final
    : public VUnknown<AuthenticatorWith<SSH2::IKeyboardInteractiveUI,
                                        SSH2::IAuthenticatorKeyboardInteractive>> {
 public:
  using VUnknown::VUnknown;

  void Start() override;
  bool OnPacket(SSHPacket& packet) override;
  void OnFailure() override { NextMethod(); }

  void Begin(const wchar_t*) override { Start(); }
  void SendResponses(const std::vector<VUnicodeString>& responses) override;
  // A response is good for one challenge only.
  bool LookupCachedAnswer(const wchar_t*, const wchar_t*, VUnicodeString&) override {
    return false;
  }
  void SetAnswerToCache(const wchar_t*) override {}
};

}  // namespace SSH1

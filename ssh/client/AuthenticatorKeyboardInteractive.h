/*
 * Ties the server's rounds of questions to a UI that may answer late or after the attempt is over.
 * Calls from the UI that would send something do nothing unless this authenticator is the current
 * one.
 */
#pragma once

#include "ssh/client/Authenticator.h"
#include "ssh/client/IKeyboardInteractiveUI.h"
#include "ssh/client/RememberedSecret.h"

namespace SSH2 {

// The method "keyboard-interactive" (RFC 4256): the server asks, for as many rounds as it likes.
class AuthenticatorKeyboardInteractive final
    : public VUnknown<AuthenticatorWith<IAuthenticatorKeyboardInteractive>> {
 public:
  AuthenticatorKeyboardInteractive(ClientAuthenticationService& service, IKeyboardInteractiveUI* ui)
      : VUnknown(service), ui_(VUnknownPointer<IKeyboardInteractiveUI>::Retain(ui)) {}

  // Authenticator
  IMethodUI& GetUI() const override { return *ui_; }
  void Start() override;
  bool HandlePacket(SSHPacket& packet) override;
  void OnFailure() override;
  void OnFinished() override;

  // IAuthenticatorKeyboardInteractive
  void Begin(const wchar_t* user) override;
  void SendResponses(const std::vector<VUnicodeString>& responses) override;
  // False if nothing is remembered, and answer is then left untouched.
  bool LookupCachedAnswer(const wchar_t* host, const wchar_t* user,
                          VUnicodeString& answer) override;
  // Sets the secret alone, so host and user must come from LookupCachedAnswer. It's stored no
  // sooner than OnFinished, if the UI uses the cache.
  void SetAnswerToCache(const wchar_t* answer) override { answer_.secret = answer; }

 private:
  const VUnknownPointer<IKeyboardInteractiveUI> ui_;
  RememberedSecret answer_;
};

}  // namespace SSH2

#pragma once

#include "ssh/client/Authenticator.h"
#include "ssh/client/IPasswordUI.h"
#include "ssh/client/RememberedSecret.h"

namespace SSH2 {

// The method "password" (RFC 4252, section 8), with changes of the password that either side wants.
class AuthenticatorPassword final : public VUnknown<AuthenticatorWith<IAuthenticatorPassword>> {
 public:
  AuthenticatorPassword(ClientAuthenticationService& service, IPasswordUI* ui)
      : VUnknown(service), ui_(VUnknownPointer<IPasswordUI>::Retain(ui)) {}

  // Authenticator
  IMethodUI& GetUI() const override { return *ui_; }
  void Start() override;
  bool HandlePacket(SSHPacket& packet) override;
  void OnFailure() override;
  void OnFinished() override;

  // IAuthenticatorPassword
  void Begin(const wchar_t*) override {}  // SubmitPassword begins
  void SubmitPassword(const wchar_t* user, const wchar_t* password) override;
  void SubmitPasswordChange(const wchar_t* user, const wchar_t* oldPassword,
                            const wchar_t* newPassword) override;

 private:
  SSHPacketPointer StartRequest(const wchar_t* user, bool isChange, size_t padding);

  const VUnknownPointer<IPasswordUI> ui_;
  RememberedSecret password_;  // the one last sent; of a change, the new one
  bool isChangeSent_ = false;
  VUnicodeString changePrompt_;
};

}  // namespace SSH2

#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IKeyboardInteractiveUI.h"

// Puts the server's questions to the user. --pw answers only the first that asks for a password: a
// wrong password, sent again and again, would lock the account.
class KeyboardInteractiveUI final : public VUnknown<SSH2::IKeyboardInteractiveUI> {
 public:
  explicit KeyboardInteractiveUI(KeyassistUnix& application) : application_(application) {}

  void OnStatus(const VReportMessageParams& status,
                SSH2::IAuthenticatorKeyboardInteractive* method) override;
  void ShowPrompts(const SSH2::InteractiveRequest& request,
                   SSH2::IAuthenticatorKeyboardInteractive* method) override;

 private:
  KeyassistUnix& application_;
  bool wasUserAsked_ = false;  // in this try
  bool wasPasswordUsed_ = false;
};

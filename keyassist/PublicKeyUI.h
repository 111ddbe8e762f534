#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IPublicKeyUI.h"

// Offers the identity of -i, or else the agent's keys and, where the settings want it, the user's
// folder. A passphrase comes from --passphrase, once, or from the user, who has three tries.
class PublicKeyUI final : public VUnknown<SSH2::IPublicKeyUI> {
 public:
  using Method = SSH2::IAuthenticatorPublicKey;

  explicit PublicKeyUI(KeyassistUnix& application)
      : application_(application), line_(application.GetCommandLine()) {}

  void OnStatus(const VReportMessageParams& status, Method* method) override;
  bool OffersIdentities() override;
  void SelectIdentity(const VReportMessageParams& status, Method* method) override;
  void PromptForPassphrase(const VReportMessageParams& status, const VUnicodeString& comment,
                           Method* method) override;
  void ConfirmKeyWarning(const VReportMessageParams& warning, Method* method) override;

  bool UseAgent() override;
  bool AddKeysToAgent() override { return application_.GetConfig().addsPrivateKeysToAgent; }
  SocketPointer CreateAgentSocket() override { return application_.CreateSelectSocket(); }

 private:
  KeyassistUnix& application_;
  const CommandLine& line_;
  int wrongPassphrases_ = 0;
};

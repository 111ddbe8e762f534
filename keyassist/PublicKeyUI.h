#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IPublicKeyUI.h"

// Offers the key of -i, or else those of the agent and of the user's key folder, each if the
// settings want it. A passphrase comes from --passphrase, once, or from the user, who has three
// tries for each key.
class PublicKeyUI final : public VUnknown<SSH2::IPublicKeyUI> {
 public:
  using Method = SSH2::IAuthenticatorPublicKey;

  explicit PublicKeyUI(KeyassistUnix& application)
      : application_(application), commandLine_(application.GetCommandLine()) {}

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
  const CommandLine& commandLine_;
  int wrongPassphrases_ = 0;  // for the present key
};

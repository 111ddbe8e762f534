#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IGssapiUI.h"

// A log-in with the user's ticket. It asks nothing, and is tried once.
class GssapiUI final : public VUnknown<SSH2::IGssapiUI> {
 public:
  explicit GssapiUI(KeyassistUnix& application) : commandLine_(application.GetCommandLine()) {}

  SSH2::GssapiDelegation GetDelegation() override { return SSH2::GssapiDelegation::Full; }
  std::optional<VUnicodeString> GetServicePrincipalName() override {
    return commandLine_.servicePrincipalName;
  }
  bool AllowGssapiWithoutMic() override { return commandLine_.allowsGssapiWithoutMic; }
  void OnReady(SSH2::IAuthenticator* method) override;
  void OnFailed(const VReportMessageParams& status, SSH2::IAuthenticator* method) override;

 private:
  const CommandLine& commandLine_;
};

#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IPasswordUI.h"

// Answers with --pw, once, or asks the user for as long as the server allows further tries.
class PasswordUI final : public VUnknown<SSH2::IPasswordUI> {
 public:
  explicit PasswordUI(KeyassistUnix& application)
      : application_(application), commandLine_(application.GetCommandLine()) {}

  void PromptForPassword(const VReportMessageParams& status,
                         SSH2::IAuthenticatorPassword* method) override;
  void PromptForPasswordChange(const VReportMessageParams& status,
                               SSH2::IAuthenticatorPassword* method,
                               const VUnicodeString& prompt) override;
  bool IsPasswordChangeRequested() override { return commandLine_.forcesPasswordChange; }
  bool UseCache() override { return application_.GetConfig().cachesSessionPassword; }
  bool GetUserName(VUnicodeString& out) override;

 private:
  bool CheckPreviousResult(const VReportMessageParams& status) const;
  bool Ask(const wchar_t* format, VUnicodeString& answer);

  KeyassistUnix& application_;
  const CommandLine& commandLine_;
};

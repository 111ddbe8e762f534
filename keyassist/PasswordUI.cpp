#include "keyassist/PasswordUI.h"

#include "Library/VUtils/system/Prompt.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/Questions.h"
#include "ssh/client/ClientMessages.h"

bool PasswordUI::GetUserName(VUnicodeString& out) {
  out = commandLine_.user;
  return true;
}

// Whether to try again.
bool PasswordUI::CheckPreviousResult(const VReportMessageParams& status) const {
  ShowFailure(status);
  return status == 0 || (status != msg::ServerTakesNoPassword && commandLine_.password.IsEmpty());
}

bool PasswordUI::Ask(const wchar_t* format, VUnicodeString& answer) {
  VUnicodeString prompt;
  prompt.FormatMessage(format, commandLine_.user, commandLine_.host);
  return AskLine(application_, prompt, answer);
}

void PasswordUI::PromptForPassword(const VReportMessageParams& status,
                                   SSH2::IAuthenticatorPassword* method) {
  if (!CheckPreviousResult(status)) return method->NextMethod();
  VUnicodeString password = commandLine_.password;
  if (password.IsEmpty() && !Ask(L"%1!ls!@%2!hs!'s password: ", password)) return method->Cancel();
  method->SubmitPassword(commandLine_.user.c_str(), password.c_str());
}

void PasswordUI::PromptForPasswordChange(const VReportMessageParams& status,
                                         SSH2::IAuthenticatorPassword* method,
                                         const VUnicodeString& prompt) {
  if (!CheckPreviousResult(status)) return method->NextMethod();
  VPrintPrompt(L"%1!ls!", prompt);
  VUnicodeString old, wanted, confirmed;
  if (!Ask(L"%1!ls!@%2!hs!'s old password: ", old)) return method->Cancel();
  while (Ask(L"%1!ls!@%2!hs!'s new password: ", wanted) &&
         Ask(L"Confirm %1!ls!@%2!hs!'s new password: ", confirmed)) {
    if (wanted == confirmed) {
      return method->SubmitPasswordChange(commandLine_.user.c_str(), old.c_str(), wanted.c_str());
    }
    ShowFailure(VReportMessageParams(msg::NewPasswordsDiffer));
  }
  method->Cancel();
}

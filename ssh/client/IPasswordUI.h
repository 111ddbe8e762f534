#pragma once

#include "ssh/client/IAuthenticatorUI.h"

namespace SSH2 {

class IAuthenticatorPassword : public IAuthenticator {
 public:
  virtual void SubmitPassword(const wchar_t* user, const wchar_t* password) = 0;
  virtual void SubmitPasswordChange(const wchar_t* user, const wchar_t* oldPassword,
                                    const wchar_t* newPassword) = 0;
};

// Supplies passwords. A status other than 0 says why the last try failed; how often to try is the
// UI's to decide.
class IPasswordUI : public IMethodUI {
 public:
  virtual void PromptForPassword(const VReportMessageParams& status,
                                 IAuthenticatorPassword* method) = 0;
  // `prompt` is the server's text, without control characters but CR, LF and TAB.
  virtual void PromptForPasswordChange(const VReportMessageParams& status,
                                       IAuthenticatorPassword* method,
                                       const VUnicodeString& prompt) = 0;
  virtual bool IsPasswordChangeRequested() { return false; }  // by the user, at this log-in

  // Whether ClientPasswordCache is used, and the user name to look up in it.
  virtual bool UseCache() { return false; }
  virtual bool GetUserName(VUnicodeString& /*out*/) { return false; }
};

}  // namespace SSH2

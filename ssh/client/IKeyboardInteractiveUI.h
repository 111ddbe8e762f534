#pragma once

#include <vector>

#include "ssh/client/IAuthenticatorUI.h"

namespace SSH2 {

// What a server asks at once. The texts have no control characters but CR, LF and TAB.
struct InteractiveRequest {
  struct Prompt {
    VUnicodeString text;
    bool echo = false;
  };
  VUnicodeString name, instruction;
  std::vector<Prompt> prompts;
};

class IAuthenticatorKeyboardInteractive : public IAuthenticator {
 public:
  // One for each prompt. A request without prompts is answered, too.
  virtual void SendResponses(const std::vector<VUnicodeString>& responses) = 0;
  // An answer from ClientPasswordCache, and the one to put there if the log-in succeeds.
  virtual bool LookupCachedAnswer(const wchar_t* host, const wchar_t* user,
                                  VUnicodeString& answer) = 0;
  virtual void SetAnswerToCache(const wchar_t* answer) = 0;
};

class IKeyboardInteractiveUI : public IMethodUI {
 public:
  // At the start, with status 0, and after each failure. To be answered with Begin.
  virtual void OnStatus(const VReportMessageParams& status,
                        IAuthenticatorKeyboardInteractive* method) = 0;
  virtual void ShowPrompts(const InteractiveRequest& request,
                           IAuthenticatorKeyboardInteractive* method) = 0;
  virtual bool UseCache() { return false; }
};

}  // namespace SSH2

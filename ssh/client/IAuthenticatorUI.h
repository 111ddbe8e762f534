#pragma once

#include "ssh/client/hostkeys/IHostKeyUI.h"

namespace SSH2 {

// How the program's UI steers the log-in: from inside the call that asked, or later on the same
// thread. Calls do nothing once the log-in, or the method that gave this object, has ended.
class IAuthenticator : public IUnknown {
 public:
  virtual void Begin(const wchar_t* user) = 0;
  virtual void NextMethod() = 0;      // gives this method up
  virtual void RestartMethods() = 0;  // asks the owner for its methods again
  virtual void Cancel() = 0;          // ends the connection with msg::AuthenticationCanceled
};

// The program's part in one log-in method: asks the user, or answers from its settings.
class IMethodUI : public IUnknown {
 public:
  virtual void OnFinished() {}  // the server accepted the method, perhaps as one of several
  virtual void OnTransportClosed() {}
};

// The owner of a client transport, as the log-in sees it.
class IAuthenticatorUI : public IUnknown {
 public:
  virtual VString GetAuthenticationMethods() = 0;  // joined by ",", the preferred one first
  virtual void OnAuthenticationStarted(IAuthenticator* service) = 0;  // to be answered with Begin
  // An IPasswordUI, IPublicKeyUI or the like; null for a method that the owner can't do.
  virtual VUnknownPointer<IMethodUI> CreateMethodUI(const VString& method) = 0;
  // Null rejects every host key that no database confirms.
  virtual VUnknownPointer<IHostKeyUI> CreateHostKeyUI() = 0;
  // The server's text, without control characters but CR, LF and TAB.
  virtual void DisplayBanner(const VUnicodeString& /*text*/) {}
  virtual void OnAuthenticated() {}    // by a method that has an IMethodUI
  virtual void OnTransportClosed() {}  // before the log-in was done
};

}  // namespace SSH2

#pragma once

// Guards a call of PAM or the account database, which may wait for a server for ever and can't be
// cancelled. If it takes longer than a log-in may, the process ends with the status kLoginStuck.
//
// It is no thread, as each change of identity would have to wait for that. Watches may be nested.
class LoginWatch {
 public:
  LoginWatch();
  ~LoginWatch();
  LoginWatch(const LoginWatch&) = delete;
  LoginWatch& operator=(const LoginWatch&) = delete;
};

#pragma once

// Watches a part of a log-in or log-off that may wait for others for ever: a PAM module for its
// server, the account database for its directory. Nobody can call it off, so the process ends with
// the status kLoginStuck when the part outlasts the time that a log-in has, or a SIGTERM that the
// event loop can't attend to meanwhile.
//
// It takes no thread: each change of identity would wait for that one, too. Watches may be nested.
class LoginWatch {
 public:
  LoginWatch();
  ~LoginWatch();
  LoginWatch(const LoginWatch&) = delete;
  LoginWatch& operator=(const LoginWatch&) = delete;
};

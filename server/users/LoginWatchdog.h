#pragma once

// Guards a call of PAM or the account database, which may wait for a server for ever and can't be
// cancelled. If the call takes longer than a log-in may, the process ends with the status
// kLoginStuck. Watchdogs may be nested.
//
// A watchdog also gives the process its own groups back, as PAM modules start programs and create
// files.
//
// It uses an alarm instead of a thread, as the C library makes each change of identity in all
// threads, which takes longer.
class LoginWatchdog {
 public:
  LoginWatchdog();
  ~LoginWatchdog();
  LoginWatchdog(const LoginWatchdog&) = delete;
  LoginWatchdog& operator=(const LoginWatchdog&) = delete;
};

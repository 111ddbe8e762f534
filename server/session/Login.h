#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

// What a daemon's log-ins are checked against.
struct LoginService {
  const wchar_t* pamService;  // «tervox-ftpsd»
  uint32_t right;             // of access_type
};

enum class LoginOutcome {
  Allowed,
  NameDenied,  // by "Deny Users File", or the client is banned
  WrongPassword,
  BadSubconfiguration,  // the user's file can't be read or has an error: the session must end
  Unavailable,  // temporarily: /etc/nologin exists, or PAM fails to start or to open a session
  // By PAM, or because the account can't be found. If no password is checked, also by "Deny Root".
  AccountRefused,
  // By "Deny Root", the user's own connection filters, or the log-in right of "Access Control". The
  // client gets the answer to a wrong password: any other would tell it that the password is right.
  LoginDenied,
  ServiceDenied,  // "Access Control" doesn't grant the service's right
};

struct LoginResult {
  LoginOutcome outcome;
  VReportMessageParams report{};  // the reason for Unavailable and AccountRefused

  // Whether the refusal counts as a wrong password. Scripts repeat a log-in with the right password
  // until the server is ready, and must not be banned for it.
  bool CountsAsFailure() const {
    return outcome != LoginOutcome::Allowed && outcome != LoginOutcome::BadSubconfiguration &&
           outcome != LoginOutcome::Unavailable;
  }
};

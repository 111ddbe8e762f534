#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

// What a daemon's log-ins are checked against.
struct LoginService {
  const wchar_t* pamService;  // «tervox-ftpsd»
  uint32_t right;             // of access_type
};

enum class LoginOutcome {
  Allowed,
  NameDenied,  // by "Deny Users File"
  WrongPassword,
  NotConfigured,   // the user's sub-configuration can't be read: the session must end
  Unavailable,     // for now: by /etc/nologin, as PAM doesn't start or opens no session, or as too
                   // many of his commands wait
  AccountRefused,  // by PAM or "Deny Root"
  LoginDenied,     // "Access Control" doesn't grant the log-in right. Clients aren't told: it would
                   // confirm the password
  ServiceDenied,   // nor the service's right
};

struct LoginResult {
  LoginOutcome outcome;
  VReportMessageParams report{};  // the reason for Unavailable and AccountRefused

  // Whether the refusal counts as that of a wrong password. Scripts go on trying with the right one
  // until the server is ready for them, and must not be banned for it.
  bool IsGuess() const {
    return outcome != LoginOutcome::Allowed && outcome != LoginOutcome::NotConfigured &&
           outcome != LoginOutcome::Unavailable;
  }
};

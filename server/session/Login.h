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
  AccountRefused,  // by PAM, "Deny Root" or /etc/nologin
  LoginDenied,     // "Access Control" doesn't grant the log-in right. Clients aren't told: it would
                   // confirm the password
  ServiceDenied,   // nor the service's right
};

struct LoginResult {
  LoginOutcome outcome;
  VReportMessageParams report{};  // the reason for AccountRefused
};

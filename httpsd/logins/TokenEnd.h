#pragma once

#include "httpsd/logins/SharedLogin.h"
#include "httpsd/message/HttpStatus.h"

// What the log and the client are told of a token that has ended.
struct TokenEndTexts {
  TokenEnd reason;
  uint32_t words;    // for the end of a log line
  uint32_t refusal;  // for the log, when a request brings the token
  HttpStatus status;
  uint32_t answer;  // for the client
};

const TokenEndTexts& GetTokenEndTexts(TokenEnd reason);

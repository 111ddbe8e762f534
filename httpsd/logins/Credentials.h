#pragma once

#include "Library/VUtils/text/VBasicString.h"
#include "httpsd/message/HttpHeaders.h"

enum class AuthorizationScheme { NoCredentials, Token, Basic, ProductScheme, Negotiate };

// What a request presents, in its token cookie and its "Authorization" header. The header decides:
// a client that keeps cookies sends the one of an earlier log-in along with the password.
struct Credentials {
  AuthorizationScheme scheme = AuthorizationScheme::NoCredentials;
  std::string token;
  std::string removal;  // of the cookie that brought it, as a value of "Set-Cookie"
  std::string userName;
  VString password{"", StringMode::Secure};

  // Of a header that can't be read: the message, and as much of the header as the log may show.
  uint32_t error = 0;
  std::string errorText;

  static Credentials Parse(const HttpHeaders& headers);
};

#pragma once

#include "Library/VUtils/text/VBasicString.h"
#include "httpsd/message/HttpHeaders.h"

// Token: there is a token cookie, and no other scheme in "Authorization". ProductScheme: there is
// only a token in an "Authorization" header of Tervox's own scheme. With both, the scheme is Token,
// so that a refusal empties the cookie, but the header's token counts.
enum class AuthorizationScheme { NoCredentials, Token, Basic, ProductScheme, Negotiate };

// The credentials in a request's token cookie and "Authorization" header. If it has both, the
// header decides: a client may send the password along with the cookie of an earlier log-in.
struct Credentials {
  AuthorizationScheme scheme = AuthorizationScheme::NoCredentials;
  std::string token;
  std::string removal;  // the "Set-Cookie" value that empties the token's cookie
  std::string userName;
  VString password{"", StringMode::Secure};

  // If "Authorization" can't be read: the message, and as much of the header as the log may show.
  uint32_t error = 0;
  std::string errorText;

  static Credentials Parse(const HttpHeaders& headers);
};

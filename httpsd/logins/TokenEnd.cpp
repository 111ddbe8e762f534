#include "httpsd/logins/TokenEnd.h"

#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/HttpMessages.h"

using namespace http_status;
using namespace msg;

static constexpr TokenEndTexts kTokenEndTexts[] = {
    {TokenEnd::Unknown, EndedForUnknownReason, WebTokenInvalid, kUnauthorized, WebSessionLoggedOut},
    {TokenEnd::Logout, EndedByLogout, WebTokenLoggedOut, kUnauthorized, WebSessionLoggedOut},
    {TokenEnd::Idle, EndedByIdleTime, WebTokenIdle, kUnauthorized, WebSessionTimedOut},
    {TokenEnd::HardExpiry, EndedByHardExpiry, WebTokenExpired, kLoginTimeout, WebSessionExpired},
    {TokenEnd::Killed, EndedByKill, WebTokenKilled, kUnauthorized, WebSessionKilled},
    {TokenEnd::NewAddress, EndedByNewAddress, WebTokenMoved, kAddressChanged, WebAddressChanged},
};

const TokenEndTexts& GetTokenEndTexts(TokenEnd reason) {
  for (const TokenEndTexts& texts : kTokenEndTexts) {
    if (texts.reason == reason) return texts;
  }
  return kTokenEndTexts[0];
}

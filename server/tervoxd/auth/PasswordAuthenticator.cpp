/*
 * Checks a password in one step: Authenticate starts PAM, reads the password and gives the service
 * its verdict before it returns.
 */
#include "server/tervoxd/auth/PasswordAuthenticator.h"

#include "server/interfaces/ServerMessages.h"
#include "server/tervoxd/auth/SecretText.h"
#include "server/users/PamSession.h"

static bool ReadPassword(SSH2::SSHPacket& request, VString& password) {
  bool isChange = true;
  // A request that is unreadable or asks for a change ends as a counted failure without a password
  // check, and so does a password with a NUL in it.
  if (!request.GetBoolean(&isChange) || isChange) return false;
  return GetServerConfig()->EncodeAuthDataAsUTF8 ? ReadSecretText(request, password)
                                                 : ReadSecretBytes(request, password);
}

void PasswordAuthenticator::Authenticate(SSH2::SSHPacket& request, IUser& user) {
  VReportMessageParams error;
  if (!user.StartPam(pam_service::kSsh, error)) {  // no password was checked, so none has failed
    Log(msg::SessionError, error.GetSingleLineTextTrimmed());
    return service_.AuthenticationFailed(*this, /*countFailure=*/false);
  }
  VString password;
  if (ReadPassword(request, password)) {
    // For a barred user DelayRefusal takes the place of the check, so even the right password is
    // refused.
    if (GetSession().IsUserBarred()) {
      user.DelayRefusal(pam_service::kSsh);
    } else if (user.Authenticate(password, pam_service::kSsh)) {
      return service_.AuthenticationSucceeded(*this);
    }
  }
  service_.AuthenticationFailed(*this, /*countFailure=*/true);
}

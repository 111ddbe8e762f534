/*
 * Refuses each request without counting a failure, and logs the methods that may follow.
 */
#include "server/tervoxd/auth/NoneAuthenticator.h"

#include "server/tervoxd/auth/AuthMessages.h"

void NoneAuthenticator::Authenticate(SSH2::SSHPacket&, IUser& user) {
  Log(msg::MethodNoneReceived, user.GetDisplayName(), service_.GetContinueList());
  service_.AuthenticationFailed(*this, /*countFailure=*/false);
}

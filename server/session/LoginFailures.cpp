#include "server/session/LoginFailures.h"

#include "server/interfaces/SessionLog.h"
#include "server/session/SessionMessages.h"

bool LoginFailures::Record(IClientSession& session) {
  ++count_;
  const bool isBanned = session.OnAuthenticationFailure();
  session.FireAuthenticationFailedTriggers(/*maximumReached=*/false);
  if (!isBanned && !AreRetriesUsedUp()) return false;

  // This is also logged at a ban, after the message about the ban itself.
  LogForSession(session, topic::kAuthentication, msg::RetriesUsedUp,
                session.GetUser()->GetDisplayName());
  session.FireAuthenticationFailedTriggers(/*maximumReached=*/true);
  return true;
}

bool LoginFailures::AreRetriesUsedUp() const {
  const int32_t limit = GetServerConfig()->MaximumAuthenticationRetries;
  return limit != 0 && count_ >= limit;
}

#include "server/session/LoginFailures.h"

#include "Library/VUtils/log/Report.h"
#include "server/session/SessionMessages.h"

bool LoginFailures::Record(IClientSession& session) {
  ++count_;
  const bool isBanned = session.OnAuthenticationFailure();
  session.FireAuthenticationFailedTriggers(/*maximumReached=*/false);
  if (!isBanned && !AreRetriesUsedUp()) return false;

  VReportMessageParams message(msg::LoginFailed);
  session.InsertSessionId(message);
  message.AddInsert(session.GetUser()->GetDisplayName());
  VLogEvent event(topic::kAuthentication);
  session.SetLogEventInfo(event);
  event.SetReportMessage(message);
  PostLogEvent(event);
  session.FireAuthenticationFailedTriggers(/*maximumReached=*/true);
  return true;
}

bool LoginFailures::AreRetriesUsedUp() const {
  const int32_t limit = GetServerConfig()->MaximumAuthenticationRetries;
  return limit != 0 && count_ >= limit;
}

/*
 * Turns a message into a log event with the subclass's topic and the session's details, and posts
 * it.
 */
#include "server/session/Loggable.h"

#include "Library/VUtils/log/Report.h"
#include "server/interfaces/ServerMessages.h"

void Loggable::LogReport(const IReportMessageParams& message) const {
  VLogEvent event(GetLogTopic());
  GetLogSession().SetLogEventInfo(event);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

// The error's text becomes an insert of SessionError, behind the number that LogMessage puts in.
void Loggable::LogError(const IReportMessageParams& error) const {
  LogMessage(msg::SessionError, error.GetSingleLineTextTrimmed());
}

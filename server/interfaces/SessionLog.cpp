#include "server/interfaces/SessionLog.h"

VLogEvent MakeSessionEvent(const IClientSession& session, int32_t topic,
                           const IReportMessageParams& message) {
  VLogEvent event(topic);
  session.SetLogEventInfo(event);
  event.SetReportMessage(message);
  return event;
}

void LogForSession(const IClientSession& session, int32_t topic,
                   const IReportMessageParams& message) {
  PostLogEvent(MakeSessionEvent(session, topic, message));
}

#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/users/UserLog.h"

// Lines about a session, with its number, addresses and user.

inline void LogForSession(const IClientSession& session, int32_t topic,
                          const IReportMessageParams& message) {
  VLogEvent event(topic);
  session.SetLogEventInfo(event);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

template <class... Inserts>
void LogForSession(const IClientSession& session, int32_t topic, uint32_t id,
                   const Inserts&... inserts) {
  VReportMessageParams message(id);
  session.InsertSessionId(message);
  (AddInsert(message, inserts), ...);
  LogForSession(session, topic, message);
}

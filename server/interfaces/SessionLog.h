#pragma once

#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "server/interfaces/IClientSession.h"

// How the log is told of a session, whichever daemon serves it: each record carries the session's
// number, addresses and user, and most texts begin with the number.

// An insert with the text of a system error, by default of the last one.
struct ErrorText {
  int error = errno;
};

inline void AddInsert(VReportMessageParams& message, ErrorText insert) {
  message.AddMessageInsert(static_cast<uint32_t>(insert.error));
}
template <class Text>
void AddInsert(VReportMessageParams& message, const Text& insert) {
  message.AddInsert(insert);
}

// A message with the session's number as %1, and then the inserts. `owner` is the session or its
// user.
template <class... Inserts>
VReportMessageParams MakeSessionMessage(const IHasSessionId& owner, uint32_t id,
                                        const Inserts&... inserts) {
  VReportMessageParams message(id);
  owner.InsertSessionId(message);
  (AddInsert(message, inserts), ...);
  return message;
}

// A log record with the session's columns filled in. The caller may fill in more, and then writes
// it with PostLogEvent.
VLogEvent MakeSessionEvent(const IClientSession& session, int32_t topic,
                           const IReportMessageParams& message);

// Logs the message as it is. If its text needs the session's number, the caller has inserted it.
void LogForSession(const IClientSession& session, int32_t topic,
                   const IReportMessageParams& message);

template <class... Inserts>
void LogForSession(const IClientSession& session, int32_t topic, uint32_t id,
                   const Inserts&... inserts) {
  LogForSession(session, topic, MakeSessionMessage(session, id, inserts...));
}

#pragma once

#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "server/interfaces/IClientSession.h"

// How the log is told of a session, whichever daemon serves it: each record carries the session's
// number, addresses and user, and most texts begin with the number.

// The text of a system error, of the last one unless told otherwise, as an insert.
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

// The number is %1, the inserts follow. `owner` is the session or its user.
template <class... Inserts>
VReportMessageParams MakeSessionMessage(const IHasSessionId& owner, uint32_t id,
                                        const Inserts&... inserts) {
  VReportMessageParams message(id);
  owner.InsertSessionId(message);
  (AddInsert(message, inserts), ...);
  return message;
}

// For a record that has more columns to fill; PostLogEvent writes it.
VLogEvent MakeSessionEvent(const IClientSession& session, int32_t topic,
                           const IReportMessageParams& message);

// With the message as it is: if its text has the number, it is in it already.
void LogForSession(const IClientSession& session, int32_t topic,
                   const IReportMessageParams& message);

template <class... Inserts>
void LogForSession(const IClientSession& session, int32_t topic, uint32_t id,
                   const Inserts&... inserts) {
  LogForSession(session, topic, MakeSessionMessage(session, id, inserts...));
}

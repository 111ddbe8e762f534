#pragma once

#include "Library/VUtils/messages/LastError.h"
#include "server/interfaces/SessionLog.h"

// Logs a message about the user. `name` goes into the log's column of users. Keeps the last error.
inline void LogForUser(const IUser& user, const VUnicodeString& name, int32_t topic,
                       const VReportMessageParams& message) {
  const int error = errno;
  VLogEvent event(topic);
  user.InsertSessionId(event);
  event.SetUserName(name.c_str());
  event.SetReportMessage(message);
  PostLogEvent(event);
  errno = error;
}

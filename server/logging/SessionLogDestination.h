#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// A log file for the records of one session, in the W3C format or the plain one. It leaves out
// records of other sessions, though the session's process may write some: an HTTPS session logs the
// end of other web log-ins. A plain file also gets the messages that belong to no session.
//
// `sessionId` is kept by reference, as the number of an HTTPS session changes with each log-in.
// `fallback` gets the failures of the file itself.
VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, const uint32_t& sessionId, VReportMessageDestination* fallback);

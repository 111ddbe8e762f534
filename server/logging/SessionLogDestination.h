#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// A log file for the records of one session, in the W3C format or the plain one. Its process may
// write records of others, too: an HTTPS session tells of web log-ins that have ended. Messages
// that belong to no session go to plain files as well.
//
// `sessionId` is kept by reference, as an HTTPS session takes the number of each log-in that it
// serves.
VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, const uint32_t& sessionId, VReportMessageDestination* fallback);

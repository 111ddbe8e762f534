#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// A log file for the records of one session, in the W3C format or the plain one. What the process
// reports beside them goes to plain files too.
// `sessionId` is kept by reference, because a session's number may change.
VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, const uint32_t& sessionId, VReportMessageDestination* fallback);

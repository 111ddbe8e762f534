#pragma once

#include "Library/VUtils/log/LogFileDestination.h"

// A log file for the records of one session, in the W3C format or the plain one. What the process
// reports beside them goes to plain files too.
VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, uint32_t sessionId, VReportMessageDestination* fallback);

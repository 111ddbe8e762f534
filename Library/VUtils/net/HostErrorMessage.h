#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

// The message for the thread's h_errno, which gethostbyname() and its relatives set. `file` and
// `line` name the failed call in the message for an unknown value.
// No program uses this yet, only its tests.
void SetHostErrorMessage(IReportMessageParams* status, const char* file, uint32_t line);

#pragma once

#include <functional>

// The resource limits that pam_limits sets for a user. They are for the user's programs. The
// process that serves the user keeps its own: where root lacks CAP_SYS_RESOURCE, as in most
// containers, it couldn't raise a hard limit again, for its log file and for the next user on the
// connection.

// Calls `openPamSession`. Limits that PAM's modules try to set meanwhile are only recorded, but the
// file size limit also holds for this process, inside RunAsUser and RunWithUidOf.
void RecordUserLimits(const std::function<void()>& openPamSession);

// Sets the recorded limits, in a child that is about to run the user's program. Async-signal-safe.
// False with the cause in errno.
bool ImposeUserLimits();

void ForgetUserLimits();

#pragma once

#include <functional>

// The resource limits that a PAM session sets for its user.
//
// pam_limits lowers the hard limits of the calling process, and root can't raise them again where
// it lacks CAP_SYS_RESOURCE, as in most containers. A session process must get its own limits back:
// for the next user on the connection, and for its log file. So its hard limits are never lowered.

// Calls `openSession`. Limits that this sets become soft limits of the process; the file size limit
// only inside RunAsUser and RunAsWriter.
void RecordUserLimits(const std::function<void()>& openSession);

// Sets the recorded soft and hard limits, in a child that is about to run the user's program.
// Async-signal-safe. False with the cause in errno.
bool ImposeUserLimits();

// Restores the limits from before RecordUserLimits.
void ForgetUserLimits();

#pragma once

#include "config/triggers/TriggerEvent.h"
#include "server/interfaces/IClientSession.h"

// Runs the triggers that the configuration has for an event of the session: a log-in, a log-out, a
// failed log-in, or a user without virtual roots. `files` is only given for a log-out. The last
// error stays as it was, as the caller may not have looked at it yet.
void FireSessionTriggers(TriggerEvent event, IClientSession& session,
                         const TriggerFileTransferredList* files = nullptr);

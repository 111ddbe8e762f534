#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/triggers/TriggerEvent.h"

// Runs what the configuration has for an event of the session: a log-in, a log-out, a failed
// log-in, a user without virtual roots. `files` is given for a log-out. The caller's last error
// stays.
void FireSessionTriggers(TriggerEvent event, IClientSession& session, IUser& user,
                         const TriggerFileTransferredList* files = nullptr);

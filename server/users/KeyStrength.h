#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Whether the configuration lets the session's user log in with such a key, whatever the protocol.
// Logs why not; `algorithm` is the key's type as his client calls it.
bool IsKeyStrongEnough(const SSH2::PublicKey& key, const VString& algorithm,
                       IClientSession& session);

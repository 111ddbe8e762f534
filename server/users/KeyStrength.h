#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Whether the configuration lets the session's user log in with such a key, whatever the protocol.
// If not, logs why. `algorithm` is the key's type as the client has sent it.
bool IsKeyStrongEnough(const SSH2::PublicKey& key, const VString& algorithm,
                       IClientSession& session);

#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Whether the configuration allows log-ins with a key of this size and exponent, over any protocol.
// If not, logs why. `algorithm` is the key's type as the client has sent it.
bool IsKeyStrongEnough(const SSH2::PublicKey& key, const VString& algorithm,
                       IClientSession& session);

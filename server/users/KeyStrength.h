#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Whether the configuration allows log-ins with a key of this size and exponent. Holds for SSH keys
// and for the keys of TLS certificates. If not, logs why, with `algorithm` as the key's type.
bool IsKeyStrongEnough(const SSH2::PublicKey& key, const VString& algorithm,
                       IClientSession& session);

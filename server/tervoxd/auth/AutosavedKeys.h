#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// With "Allow Automatic Public Key Saving" a user who has no key yet may offer one. It counts once
// he has proved his password too, and is saved then.

bool IsKeyToBeSaved(const SSH2::PublicKey* key);
// Puts the user's authenticated key into his folder. Says in the log what came of it.
bool SaveAuthenticatedKey(IClientSession& session, IUser& user);

#pragma once

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// With "Allow Automatic Public Key Saving", a user without any stored key may offer a new one. Once
// the user has also given the password, the key is saved, and the user is logged in.

bool IsKeyToBeSaved(const SSH2::PublicKey* key);
// Saves the user's authenticated key in the user's key folder, and logs the result.
bool SaveAuthenticatedKey(IClientSession& session, IUser& user);

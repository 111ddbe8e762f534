#pragma once

#include <memory>

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Marks an offered key that is to be saved once the user has also logged in with the password.
inline constexpr wchar_t kAutosaveAttribute[] = L"x-mvx-autosave-key";

// Whether the key that the client offers is in the user's key folder or in the common one, and so
// opens the user's account. The stored key, which has options, replaces the offered one in `key`.
// `usage` is what the stored key must be allowed for (its attribute x-key-usage); all callers pass
// «authentication». `result` gets the last message that was logged about the search.
//
// With "Allow Automatic Public Key Saving", a user who has no keys yet may offer a new one: the
// answer is true, and `key` gets kAutosaveAttribute.
bool FindAuthorizedKey(IClientSession& session, std::unique_ptr<SSH2::PublicKey>& key,
                       const char* usage, IReportMessageParams& result);

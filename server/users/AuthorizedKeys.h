#pragma once

#include <memory>

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// Marks an offered key that is to be saved once the user has also logged in with the password.
inline constexpr wchar_t kAutosaveAttribute[] = L"x-mvx-autosave-key";

// Whether the key that the client offers opens the user's account. It is looked for in the user's
// key folder, then in the common one. The stored key, which has options, replaces the offered one
// in `key`. `usage` is «authentication»; `result` is the last message that was logged about the
// search.
//
// With "Allow Automatic Public Key Saving", the first key of a user without any is accepted for
// now, and then has kAutosaveAttribute.
bool FindAuthorizedKey(IClientSession& session, std::unique_ptr<SSH2::PublicKey>& key,
                       const char* usage, IReportMessageParams& result);

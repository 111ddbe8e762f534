#pragma once

#include <memory>

#include "server/interfaces/IClientSession.h"
#include "ssh/keys/PublicKey.h"

// An offered key that is to be saved once the user has logged in by password has this attribute.
inline constexpr wchar_t kAutosaveAttribute[] = L"x-mvx-autosave-key";

// Whether the offered key opens the user's account: it is looked for in his key folder, then in the
// common one. The key that was found takes the place of the offered one, with its options. `usage`
// is what for, «authentication»; `result` says what was found and has been logged.
//
// A user without any key may be let in for now with "Allow Automatic Public Key Saving": the
// offered key then has kAutosaveAttribute.
bool FindAuthorizedKey(IClientSession& session, std::unique_ptr<SSH2::PublicKey>& key,
                       const char* usage, IReportMessageParams& result);

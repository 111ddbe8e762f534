#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// Renames the folder `from` to `to`. If a folder has that name, it is deleted with all that it
// holds, but with `mustBeEmpty` only if it is empty. If the user may not delete all of it, nothing
// changes. If a link has that name, only the link itself is replaced.
Status ReplaceFolder(const HeldName& from, const HeldName& to, bool mustBeEmpty,
                     const IClientSession& session);

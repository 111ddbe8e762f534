#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// Renames the folder `from` to `to`. If something already has the new name, this deletes it: a
// folder with all that it holds, but of a link only the link itself. With `mustBeEmpty`, this fails
// for a file and for a folder that isn't empty. If the user may not delete all of the old folder,
// nothing changes.
Status ReplaceFolder(const HeldName& from, const HeldName& to, bool mustBeEmpty,
                     const IClientSession& session);

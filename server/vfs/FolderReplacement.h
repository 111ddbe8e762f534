#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// Gives the folder `from` the name of another one, which is deleted with all that it holds; with
// `mustBeEmpty` it is only replaced if it is empty. If the user may not delete all of it, nothing
// changes. Of a link, only the link itself is replaced.
Status ReplaceFolder(const HeldName& from, const HeldName& to, bool mustBeEmpty,
                     const IClientSession& session);

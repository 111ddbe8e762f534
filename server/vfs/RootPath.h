#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"

// Resolves the symbolic links in the configured path of a local root, in the identity in force.
// Names that don't exist stay as they are.
//
// Roots may lie within each other. Whoever can write in the outer one could replace the inner one
// with a link, and so give its rights to any other folder. Therefore another user's link is never
// followed, nor one that this user may have made or moved in a root: msg::RootBehindUsersLink.
Status ResolveRootPath(const IClientSession& session, VString& path);

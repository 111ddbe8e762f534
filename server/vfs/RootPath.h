#pragma once

#include <vector>

#include "server/interfaces/IClientSession.h"
#include "server/vfs/VirtualDirectory.h"

// The roots that the configuration grants the user. They belong to the configuration.
std::vector<const VirtualRoot*> FindGrantedRoots(const KovelConfig& config, const IUser& user);

// Resolves the symbolic links in the configured path of a local root, in the identity in force.
// Names that don't exist stay as they are.
//
// Roots may lie within each other. A user who can write in the outer one could replace the inner
// one with a link, and so give its rights to any other folder. Therefore only the administrator's
// links are followed: msg::RootBehindUsersLink for others.
Status ResolveRootPath(const IClientSession& session, VString& path);

// The places that decide what a root shows: the links in its configured path, and at last its
// directory. That need not exist, and it may be one that can't be opened now.
std::vector<VString> ListRootPlaces(const IClientSession& session, const VString& path);

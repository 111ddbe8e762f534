#pragma once

#include <vector>

#include "server/interfaces/IClientSession.h"
#include "server/vfs/VirtualDirectory.h"

// The roots that the configuration grants the user, without those that HTTPS serves to everybody.
// The pointers are valid as long as `config`.
std::vector<const VirtualRoot*> FindGrantedRoots(const KovelConfig& config, const IUser& user);

// Resolves the symbolic links in the configured path of a local root, in the identity in force.
// Names that don't exist stay as they are.
//
// Roots may lie within each other. A user who can write in the outer one could replace the inner
// one with a link to any other folder, and would have the inner root's rights there. Therefore only
// links that the administrator has made are followed. At any other link this fails with
// msg::RootBehindUsersLink.
Status ResolveRootPath(const IClientSession& session, VString& path);

// The places that decide what a root shows: the links in its configured path, and last its
// directory, which may be missing.
std::vector<VString> ListRootPlaces(const IClientSession& session, const VString& path);

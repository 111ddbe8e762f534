#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// Converts the open flags of SFTP versions 3 and 4 into the request's flags and access.
Status TranslateOpenFlags(uint32_t flags, const KovelConfig& config, OpenRequest& request);
// Adds to the request what "Enable Sharing For SFTP Open" says, for all versions.
void AddSharing(const KovelConfig& config, OpenRequest& request);

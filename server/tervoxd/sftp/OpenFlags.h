#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// Converts the open flags of SFTP versions 3 and 4 into the request's flags and access.
Status TranslateOpenFlags(uint32_t flags, const KovelConfig& config, OpenRequest& request);
// Adds the flags that "Enable Sharing For SFTP Open" asks for. This serves all versions.
void AddSharing(const KovelConfig& config, OpenRequest& request);

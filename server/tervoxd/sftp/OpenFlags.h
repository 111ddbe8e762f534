#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// Converts the open flags of SFTP versions 3 and 4 into the request's flags and access.
Status TranslateOpenFlags(uint32_t flags, const KovelConfig& config, OpenRequest& request);
// Adds the flags that keep others from the open file, unless "Enable Sharing For SFTP Open" lets
// the client share it. For requests of all versions.
void AddBlockFlags(const KovelConfig& config, OpenRequest& request);

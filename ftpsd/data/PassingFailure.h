#pragma once

#include "server/vfs/Status.h"

// Whether the client may try again, as most do after a reply of the 400s. The server of a remote
// root may be back soon.
bool IsPassing(const Status& failure);

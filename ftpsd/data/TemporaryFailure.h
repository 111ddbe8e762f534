#pragma once

#include "server/vfs/Status.h"

// Whether a later try may succeed, as when the server of a remote root is down. Most clients try
// again after a reply of the 400s.
bool IsTemporary(const Status& failure);

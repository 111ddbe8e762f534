#pragma once

#include "config/items/ProfileSubconfigLocations.h"

// Reads SubconfigurationNetworkMap from a list of texts in the settings store:
// «I,192.168.1.20,/etc/sub/lab.conf» for an address, «N,10.0.0.0/8,/etc/sub/intranet.conf» for a
// network. Invalid entries are logged and left out. False when the key has no such list.
// No program uses this yet, only its tests.
bool ReadStoredNetworkMap(VProfileKey& key, const wchar_t* name, SubconfigLocationArray& out);

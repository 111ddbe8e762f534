#pragma once

#include "config/items/ProfileListenAddresses.h"

// Changes that an editor of the configuration makes. No program uses this yet, only its tests.

// Gives the list an entry for each of these addresses, with port 80, and no others. Entries that
// stay keep their settings and their order; new ones come last.
void MergeFromTextList(HttpListenAddressArray& list, const VStringArray& addresses);

// An entry that was stored before there were global settings follows these from now on, if its own
// settings are the same.
void ApplyGlobalSettings(FtpsListenAddressArray& list, uint32_t requiredEncryptionLevel,
                         uint32_t clientCertificateAuthenticationMode);

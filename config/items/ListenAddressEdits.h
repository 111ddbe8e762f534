#pragma once

#include "config/items/ProfileListenAddresses.h"

// Changes that an editor of the configuration makes. No program uses this yet, only its tests.

// Makes the list one of these addresses, with port 80. Entries that stay keep their settings and
// their order; new ones come last.
void MergeFromTextList(HttpListenAddressArray& list, const VStringArray& addresses);

// Entries from before there were global settings follow those from now on, if their own are the
// same.
void ApplyGlobalSettings(FtpsListenAddressArray& list, uint32_t requiredEncryptionLevel,
                         uint32_t clientCertificateAuthenticationMode);

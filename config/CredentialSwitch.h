#pragma once

#include "config/KovelConfig.h"

// Sets whether the settings store holds the account that all internal users work as, and which
// certificates have a password. By default it does.
// No program uses this yet, only its tests.
inline void EnableStoredCredentials(KovelConfig& config, bool enabled) {
  config.FTPSExplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.FTPSImplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.HTTPSListenAddresses.EnableStoredCredentials(enabled);
  config.HTTPListenAddresses.EnableStoredCredentials(enabled);
  config.UserDatabaseLocalUserName.SetStored(enabled);
}

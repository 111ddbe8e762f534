#pragma once

#include "config/KovelConfig.h"

// Sets whether the settings store names the account that all internal users work as, and marks the
// certificates that have a password. By default it does both.
// No program uses this yet, only its tests.
inline void EnableStoredCredentials(KovelConfig& config, bool enabled) {
  config.FTPSExplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.FTPSImplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.HTTPSListenAddresses.EnableStoredCredentials(enabled);
  config.HTTPListenAddresses.EnableStoredCredentials(enabled);
  config.UserDatabaseLocalUserName.SetStored(enabled);
}

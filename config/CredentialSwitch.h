#pragma once

#include "config/KovelConfig.h"

// Sets whether the options that concern accounts and passwords are read from the key store and
// written to it. At first they are.
// No program uses this yet, only its tests.
inline void EnableStoredCredentials(KovelConfig& config, bool enabled) {
  config.FTPSExplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.FTPSImplicitListenAddressesV2.EnableStoredCredentials(enabled);
  config.HTTPSListenAddresses.EnableStoredCredentials(enabled);
  config.HTTPListenAddresses.EnableStoredCredentials(enabled);
  config.UserDatabaseLocalUserName.SetEnabled(enabled);
}

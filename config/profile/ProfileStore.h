#pragma once

#include <memory>

#include "config/profile/VProfileKey.h"

// The settings store, a tree of named settings. It takes the place of the text configuration file
// when the daemon runs with «-store inifile».

// Called once at start-up, with the path that otherwise names the configuration file.
void SetProfileStoreRoot(const wchar_t* folder);

// The root key, or null when the configuration comes from the text file.
std::unique_ptr<VProfileKey> OpenProfileStore(bool readOnly = false);

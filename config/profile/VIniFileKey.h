#pragma once

#include <memory>

#include "config/profile/VProfileKey.h"

// The settings store as a tree of files. The values of a key stand in the file <path>.ini, its
// sub-keys lie in the folder <path>; IniValues.h shows the format.
//
// Processes share the files. A changed file is replaced as a whole, so that readers find the old or
// the new one, also after a crash; of two writers the later one counts. If an entry of a file can't
// be read, IsWhole answers false, and the file is never replaced, since it would lose the rest.

// The root key of the store in a folder.
std::unique_ptr<VProfileKey> OpenIniFileStore(const wchar_t* folder, bool readOnly);

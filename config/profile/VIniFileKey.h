#pragma once

#include <memory>

#include "config/profile/VProfileKey.h"

// The key store as a tree of files. The values of a key stand in the file <path>.ini, its sub-keys
// lie in the folder <path>; IniValues.h shows the format.
//
// Processes share the files. One that has changed is replaced as a whole, so readers and a crash
// see the old or the new one; of two writers the later one counts. A file with an entry that can't
// be read is never replaced, since it would lose the rest. VProfileKey::IsWhole then answers false.

// The root key of the store in a folder.
std::unique_ptr<VProfileKey> OpenIniFileStore(const wchar_t* folder, bool readOnly);

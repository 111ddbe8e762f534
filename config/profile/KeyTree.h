#pragma once

#include <iosfwd>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/profile/VProfileKey.h"

// Operations on a key of the settings store together with all keys below it. No program uses this
// yet, only its tests.

// Adds all that `source` holds to `target`, and saves that. False at the first value that can't be
// stored.
bool CopyKey(VProfileKey& target, VProfileKey& source);

// Deletes all values and sub-keys. On the root key this empties the store.
bool ClearKey(VProfileKey& key);

// A listing for diagnosis. A key that has values shows those, any other its sub-keys.
void DumpKey(VProfileKey& key, std::wostream& out);

// Whether a key can have a name of this length.
bool CheckNameLength(std::wstring_view name, IReportMessageParams& report);

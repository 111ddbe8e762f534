#pragma once

#include "Library/VUtils/text/VBasicString.h"

// Warns of each account, other than root, that owns the folder of common keys or a file in it: its
// user can add keys that log in to every account.
void ReportCommonKeyOwners(const VUnicodeString& folder);

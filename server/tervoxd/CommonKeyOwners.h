#pragma once

#include "Library/VUtils/text/VBasicString.h"

// Warns of each account but root that owns this folder or a file in it: its user can enter keys for
// everybody.
void ReportCommonKeyOwners(const VUnicodeString& folder);

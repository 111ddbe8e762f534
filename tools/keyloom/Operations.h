#pragma once

#include "tools/keyloom/Options.h"

// False after the user has been told what failed.
bool RunOperation(const Options& options);

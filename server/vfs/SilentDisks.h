#pragma once

#include <set>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// Local directories, as they are configured, whose disks don't answer: whoever touches one of them
// may hang for ever.
using SilentDirectories = std::set<VString>;

// Those that can't be opened and listed within some seconds. A directory that is missing or closed
// has answered. Looks in the identity in force.
SilentDirectories FindSilentDirectories(const std::vector<VString>& directories);

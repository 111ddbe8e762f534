#pragma once

#include <sys/types.h>

#include <functional>

#include "Library/VUtils/text/VBasicString.h"

class HeldName;

// The old and the new path of a file that is renamed or gets a hard link.
struct NamePlaces {
  VString from, to;  // as they are now: other processes may have renamed folders above
  mode_t mode;       // of the file
  bool hasOtherNames;
};
using PlaceRule = std::function<bool(const NamePlaces&)>;

// Makes the change if `isAllowed` allows it, or if there is no rule. Between two folders, a
// RenameLock is held meanwhile. Returns -1 with the last error, EACCES if the rule refuses.
int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change);

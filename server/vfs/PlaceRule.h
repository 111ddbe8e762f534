#pragma once

#include <sys/types.h>

#include <functional>

#include "server/vfs/LocalAccess.h"

// Where a file is to get another name, rules hold for both places.
struct NamePlaces {
  VString from, to;  // where the names lie by now
  mode_t mode;       // of the file
  bool hasOtherNames;
};
using PlaceRule = std::function<bool(const NamePlaces&)>;

// Makes the change if `isAllowed` says so, or without a rule. Between two folders that happens
// while a RenameLock is held. -1 with the last error, EACCES for what is refused.
int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change);

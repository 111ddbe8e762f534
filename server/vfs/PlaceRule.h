#pragma once

#include <sys/types.h>

#include <functional>

#include "server/vfs/LocalAccess.h"

// Where a file is to get another name, rules hold for both places, and other sessions may move the
// folders after the paths were checked.
struct NamePlaces {
  VString from, to;  // where the names lie by now
  mode_t mode;       // of the file
  bool hasOtherNames;
  bool operator==(const NamePlaces&) const = default;
};
using PlaceRule = std::function<bool(const NamePlaces&)>;

// Makes the change in a RenameTurn, while all is as it was when `isAllowed` was asked; without a
// rule, as it comes. -1 with the last error, EACCES for what is refused.
int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change);

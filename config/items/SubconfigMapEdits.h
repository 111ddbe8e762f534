#pragma once

#include <set>

#include "config/items/ProfileSubconfigLocations.h"
#include "config/profile/SubstituteFilenameHelper.h"

// In SubconfigurationNetworkMap the first entry that matches a client counts, but sub-keys are
// listed by name. So entries that are kept as sub-keys carry their positions.
// No program uses this yet, only its tests.

// Notes each entry's position, then orders them by the numbers of their sub-keys; those without
// one come last.
void PrepareSave(SubconfigLocationArray& map);
// Orders the entries by their positions, and numbers them anew without gaps.
void FinishLoad(SubconfigLocationArray& map);

// These two take SubconfigurationUserMap, too.

template <class Map>
void CollectSubconfigPaths(const Map& map, std::set<VUnicodeString>& paths) {
  for (const auto& entry : map) paths.insert(entry.path);
}

template <class Map>
void SubstituteSubconfigPaths(Map& map, const SubstituteFilenameHelper& helper) {
  for (auto& entry : map) entry.path = helper.Substitute(entry.path);
}

#include "config/items/SubconfigMapEdits.h"

#include <algorithm>

#include "config/profile/NumberedSubkeys.h"

static void NotePositions(SubconfigLocationArray& map) {
  int32_t position = 0;
  for (SubconfigLocationInfo& entry : map) entry.position = position++;
}

// The position decides among equals.
void PrepareSave(SubconfigLocationArray& map) {
  NotePositions(map);
  std::ranges::sort(map, {}, [](const SubconfigLocationInfo& entry) {
    const auto number = ParseSubkeyIndex(entry.subkeyName);
    return std::tuple(!number, number, entry.position);
  });
}

void FinishLoad(SubconfigLocationArray& map) {
  std::ranges::stable_sort(map, {}, &SubconfigLocationInfo::position);
  NotePositions(map);
}

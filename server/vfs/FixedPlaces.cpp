/*
 * Compares the two parent folders, locks if they differ, and only then reads status and paths,
 * which a move could otherwise make stale.
 */
#include "server/vfs/FixedPlaces.h"

#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/NameCalls.h"

FixedPlaces::FixedPlaces(const HeldName& file, const HeldName& newName) {
  struct stat source, target;
  if (fstat(file.GetFolder(), &source) != 0 || fstat(newName.GetFolder(), &target) != 0) return;
  // emplace returns the lock itself, so this tests whether it was obtained.
  if (!IsSameFile(source, target) && !lock_.emplace(file.GetFolder())) return;
  if (StatName(file, status_) != 0) return;
  filePath_ = file.GetPath();
  newPath_ = newName.GetPath();
  isFixed_ = true;
}

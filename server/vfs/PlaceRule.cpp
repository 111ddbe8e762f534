/*
 * Asks a rule about a rename or link just before making it, with paths looked up at that moment.
 */
#include "server/vfs/PlaceRule.h"

#include <cerrno>
#include <optional>

#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/RenameLock.h"

static bool Find(const HeldName& from, const HeldName& to, NamePlaces& places) {
  struct stat status;
  if (StatName(from, status) != 0) return false;
  places = {from.GetPath(), to.GetPath(), status.st_mode, status.st_nlink > 1};
  return true;
}

int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change) {
  if (!isAllowed) return change();
  struct stat source, target;
  if (fstat(from.GetFolder(), &source) != 0 || fstat(to.GetFolder(), &target) != 0) return -1;
  std::optional<RenameLock> lock;
  // Within one folder no lock is needed. Between two, it must come before Find, so that no other
  // holder moves a folder between the look and the change. It lasts until the return, and its
  // destructor keeps errno.
  if (!IsSameFile(source, target) && !lock.emplace(from.GetFolder())) return -1;
  NamePlaces places;
  if (!Find(from, to, places)) return -1;
  if (isAllowed(places)) return change();
  errno = EACCES;
  return -1;
}

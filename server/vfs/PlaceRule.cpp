#include "server/vfs/PlaceRule.h"

#include <cerrno>

#include "server/vfs/NameCalls.h"
#include "server/vfs/RenameTurn.h"

static bool Find(const HeldName& from, const HeldName& to, NamePlaces& places) {
  struct stat status;
  if (StatName(from, status) != 0) return false;
  places = {from.GetPath(), to.GetPath(), status.st_mode, status.st_nlink > 1};
  return true;
}

static int Fail(int error) {
  errno = error;
  return -1;
}

// A rule may look at slow volumes, and others wait for the turn. So it is asked before.
int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change) {
  constexpr int kMostLooks = 100;
  for (int looks = 0; looks < kMostLooks; ++looks) {
    NamePlaces seen, now;
    if (isAllowed && !Find(from, to, seen)) return -1;
    if (isAllowed && !isAllowed(seen)) return Fail(EACCES);
    const RenameTurn turn(from.GetFolder());
    if (isAllowed && !Find(from, to, now)) return -1;
    if (!isAllowed || now == seen) return change();
  }
  return Fail(EBUSY);
}

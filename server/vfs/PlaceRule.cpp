#include "server/vfs/PlaceRule.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/system/VFileStatus.h"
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

// ext4 first writes out a new file that is to replace another, which may take a minute. That begins
// before others wait for the turn.
static void BeginWritingOut(const HeldName& from, const HeldName& to) {
  struct stat source, replaced;
  struct statfs volume;
  const bool isReplacement = StatName(from, source) == 0 && S_ISREG(source.st_mode) &&
                             source.st_size > 0 && StatName(to, replaced) == 0;
  const bool isExt4 =
      isReplacement && fstatfs(from.GetFolder(), &volume) == 0 && volume.f_type == EXT4_SUPER_MAGIC;
  if (!isExt4) return;
  for (const int access : {O_RDONLY, O_WRONLY}) {
    const int file =
        openat(from.GetFolder(), from.GetName(), access | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file == -1) continue;
    sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
    close(file);
    return;
  }
}

// A rule may look at slow volumes, and others wait for the turn. So it is asked before.
int ChangeAsAllowed(const HeldName& from, const HeldName& to, const PlaceRule& isAllowed,
                    const std::function<int()>& change) {
  constexpr int kMostLooks = 100, kShortWait = 2, kLongWait = 20;
  struct stat source, target;
  if (fstat(from.GetFolder(), &source) != 0 || fstat(to.GetFolder(), &target) != 0) return -1;
  const bool isOneVolume = source.st_dev == target.st_dev;
  const bool isOneFolder = IsSameFile(source, target);

  if (isOneVolume) BeginWritingOut(from, to);
  for (int looks = 0; looks < kMostLooks; ++looks) {
    NamePlaces seen, now;
    if (isAllowed && !Find(from, to, seen)) return -1;
    if (isAllowed && !isAllowed(seen)) return Fail(EACCES);
    // Where another rename hangs, uploads can still get their names. To other folders only those go
    // on whom no rule confines; the system itself may have them wait.
    const bool needsTurn = isAllowed && (S_ISDIR(seen.mode) || seen.hasOtherNames || !isOneFolder);
    // The system may need a minute to free what is replaced. While it is open, that waits until the
    // turn is over. Another volume, which may hang, isn't asked.
    VFile replaced;
    const RenameTurn turn(from.GetFolder(), needsTurn ? kLongWait : kShortWait);
    if (!turn && needsTurn) return -1;
    if (isOneVolume) {
      replaced.AttachDescriptor(
          openat(to.GetFolder(), to.GetBareName().c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
      if (!replaced.IsOpen() && errno != ENOENT) return -1;
    }
    if (isAllowed && !Find(from, to, now)) return -1;
    if (!isAllowed || now == seen) return change();
  }
  return Fail(EBUSY);
}

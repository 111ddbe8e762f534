/*
 * Offers two ways to wait for uploads: AwaitUpload tries again by timer and returns at once, while
 * AwaitEarlierWrites returns only when the wait is over.
 */
#include "server/vfs/UploadWait.h"

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/UploadTurn.h"
#include "server/vfs/VfsMessages.h"

void AwaitUpload(VirtualFileSystem& files, std::chrono::milliseconds longest,
                 std::function<Status()> open, std::function<void(const Status&)> done) {
  constexpr std::chrono::milliseconds kPause(200);
  const Status status = open();
  // A pause must still fit into the time left. With 500 ms, `open` is called at about 0, 200 and
  // 400 ms, and the third answer is final because only 100 ms remain.
  const bool isWanted = longest >= kPause && !files.GetSession().IsEnding();
  if (status.GetId() != msg::FileBeingUploaded || !isWanted) return done(status);
  const auto timer = std::make_shared<Deadline>();  // keeps itself until it expires
  // The file system refers to its session without owning it, so the timer retains both, although
  // the callback never uses `session`.
  timer->SetMilliseconds(kPause.count(),
                         [=, session = SessionPointer::Retain(&files.GetSession()),
                          kept = VUnknownPointer<VirtualFileSystem>::Retain(&files)] {
                           (void)timer;
                           AwaitUpload(*kept, longest - kPause, open, done);
                         });
}

Status AwaitEarlierWrites(const UploadTurn& turn) {
  constexpr std::chrono::seconds kLongestWait(20);
  const auto isAlone = [&] { return !turn.HasBusyRivalsHere(); };
  TurnRemoteLoop(kLongestWait, isAlone);
  // Asks once more, because the loop may also have ended by running out of time.
  return Status(isAlone() ? 0 : msg::FileInUse);
}

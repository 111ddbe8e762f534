/*
 * Polls for a missing parent folder on a timer, so that the caller isn't blocked, and then
 * continues whether or not the folder has appeared. The callback must therefore cope with a folder
 * that is still missing, and with a session that is ending.
 */
#include "server/vfs/FolderWait.h"

#include "Library/VUtils/loop/Deadline.h"

namespace {

// In milliseconds. Each pause is twice as long as the one before.
constexpr uint32_t kFirstPause = 100, kLongestPause = 200;

class FolderWait final : public VUnknown<IUnknown> {
 public:
  FolderWait(VirtualFileSystem& files, const VString& path, std::function<void()> then)
      : session_(SessionPointer::Retain(&files.GetSession())),
        files_(VUnknownPointer<VirtualFileSystem>::Retain(&files)),
        path_(path),
        then_(std::move(then)) {}

  void Wait() {
    timer_.SetMilliseconds(pause_,
                           [self = VUnknownPointer<FolderWait>::Retain(this)] { self->Look(); });
  }

 private:
  void Look() {
    // Doubling comes first: after 100 ms the pause becomes 200 and the folder is checked again;
    // after 200 more it becomes 400, over the limit, and then_ runs without another check.
    pause_ *= 2;
    const bool goesOn =
        pause_ <= kLongestPause && !session_->IsEnding() && files_->IsParentMissing(path_);
    if (goesOn) return Wait();
    then_();
  }

  const SessionPointer session_;
  const VUnknownPointer<VirtualFileSystem> files_;
  const VString path_;
  const std::function<void()> then_;
  uint32_t pause_ = kFirstPause;
  Deadline timer_;  // keeps this object until the wait has ended
};

}  // namespace

void AwaitParentFolder(VirtualFileSystem& files, const VString& path, std::function<void()> then) {
  if (!files.IsParentMissing(path)) return then();
  MakeObject<FolderWait>(files, path, std::move(then))->Wait();
}

#include "server/vfs/FolderWait.h"

#include "Library/VUtils/loop/ProcessLoop.h"

namespace {

constexpr uint32_t kFirstPause = 100, kLongestPause = 3200;  // in milliseconds; each is doubled

class FolderWait final : public VUnknown<ITimer> {
 public:
  FolderWait(VirtualFileSystem& files, const VString& path, std::function<void()> then)
      : session_(SessionPointer::Retain(&files.GetSession())),
        files_(VUnknownPointer<VirtualFileSystem>::Retain(&files)),
        path_(path),
        then_(std::move(then)),
        timer_(GetTimerQueue()->CreateTimerMilliseconds(pause_, this, nullptr)) {}

 private:
  void OnTimer(IUnknown*, void*) override {
    pause_ *= 2;
    if (pause_ <= kLongestPause && !session_->IsEnding() && files_->IsFolderMissing(path_)) {
      return GetTimerQueue()->SetTimer(timer_, -kFileTimeMillisecond * pause_);
    }
    GetTimerQueue()->CancelTimer(&timer_);
    then_();
  }

  const SessionPointer session_;
  const VUnknownPointer<VirtualFileSystem> files_;
  const VString path_;
  const std::function<void()> then_;
  uint32_t pause_ = kFirstPause;
  VTimerQueue::TimerEntry* timer_;  // keeps this object until it is cancelled
};

}  // namespace

void AwaitFolderOf(VirtualFileSystem& files, const VString& path, std::function<void()> then) {
  if (!files.IsFolderMissing(path)) return then();
  MakeObject<FolderWait>(files, path, std::move(then));
}

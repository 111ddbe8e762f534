#include "httpsd/logins/MasterWatch.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "Library/VUtils/loop/ProcessLoop.h"

namespace {

class PipeWatcher final : public VUnknown<ISelectable> {
 public:
  explicit PipeWatcher(std::function<void(bool isReload)> onEvent) : onEvent_(std::move(onEvent)) {}

 private:
  void OnCanRead(int fd) override {
    GetSelector()->Unregister(fd);
    int unread = 0;
    ioctl(fd, FIONREAD, &unread);
    close(fd);
    onEvent_(/*isReload=*/unread != 0);
  }
  void OnCanWrite(int) override {}

  const std::function<void(bool)> onEvent_;
};

}  // namespace

bool MasterWatch::Begin() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return false;
  if (writingEnd_ != -1) {
    // The byte tells the processes that this is a reload. None of them reads it, so all see it.
    [[maybe_unused]] const ssize_t written = write(writingEnd_, "", 1);
    close(readingEnd_);
    close(writingEnd_);
  }
  readingEnd_ = ends[0];
  writingEnd_ = ends[1];
  master_ = getpid();
  return true;
}

void MasterWatch::Await(std::function<void(bool isReload)> onEvent) {
  if (getpid() == master_) return;  // for debugging, the master can serve a connection itself
  close(writingEnd_);
  const auto watcher = MakeObject<PipeWatcher>(std::move(onEvent));
  if (!GetSelector()->Register(readingEnd_, watcher.Get())) return;
  GetSelector()->SetWriteInterest(readingEnd_, false);
}

#include "httpsd/logins/MasterWatch.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "Library/VUtils/loop/ProcessLoop.h"

namespace {

class End final : public VUnknown<ISelectable> {
 public:
  explicit End(std::function<void(bool isReload)> onEnd) : onEnd_(std::move(onEnd)) {}

 private:
  void OnCanRead(int fd) override {
    GetSelector()->Unregister(fd);
    int unread = 0;
    ioctl(fd, FIONREAD, &unread);
    close(fd);
    onEnd_(/*isReload=*/unread != 0);
  }
  void OnCanWrite(int) override {}

  const std::function<void(bool)> onEnd_;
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

void MasterWatch::Await(std::function<void(bool isReload)> onEnd) {
  if (getpid() == master_) return;  // for debugging, the master can serve a connection itself
  close(writingEnd_);
  const auto end = MakeObject<End>(std::move(onEnd));
  if (!GetSelector()->Register(readingEnd_, end.Get())) return;
  GetSelector()->SetWriteInterest(readingEnd_, false);
}

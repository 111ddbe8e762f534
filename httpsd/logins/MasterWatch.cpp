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
  if (held_ != -1) {
    // Tells that this is no end. No process reads the byte, so all of them see it.
    [[maybe_unused]] const ssize_t written = write(held_, "", 1);
    close(signal_);
    close(held_);
  }
  signal_ = ends[0];
  held_ = ends[1];
  master_ = getpid();
  return true;
}

void MasterWatch::Await(std::function<void(bool isReload)> onEnd) {
  if (getpid() == master_) return;  // it serves one connection itself, to be debugged
  close(held_);
  const auto end = MakeObject<End>(std::move(onEnd));
  if (!GetSelector()->Register(signal_, end.Get())) return;
  GetSelector()->SetWriteInterest(signal_, false);
}

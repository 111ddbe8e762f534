#include "httpsd/logins/MasterWatch.h"

#include <fcntl.h>
#include <unistd.h>

#include "Library/VUtils/loop/ProcessLoop.h"

namespace {

class End final : public VUnknown<ISelectable> {
 public:
  explicit End(std::function<void()> onEnd) : onEnd_(std::move(onEnd)) {}

 private:
  void OnCanRead(int fd) override {
    GetSelector()->Unregister(fd);
    close(fd);
    onEnd_();
  }
  void OnCanWrite(int) override {}

  const std::function<void()> onEnd_;
};

}  // namespace

bool MasterWatch::Begin() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return false;
  if (held_ != -1) {
    close(signal_);
    close(held_);
  }
  signal_ = ends[0];
  held_ = ends[1];
  master_ = getpid();
  return true;
}

bool MasterWatch::HasEnded() const {
  return getpid() != master_ && getppid() != master_;
}

void MasterWatch::Await(std::function<void()> onEnd) {
  if (getpid() == master_) return;  // it serves one connection itself, to be debugged
  close(held_);
  if (!GetSelector()->Register(signal_, MakeObject<End>(std::move(onEnd)).Get())) return;
  GetSelector()->SetWriteInterest(signal_, false);
}

/*
 * Runs a function when a timer in the process's queue expires. Both setters cancel the earlier
 * wait first, so a Deadline has at most one pending.
 */
#include "ftpsd/data/Deadline.h"

#include "Library/VUtils/loop/ProcessLoop.h"

namespace {
class CallingTimer final : public VUnknown<ITimer> {
 public:
  explicit CallingTimer(std::function<void()> call) : call_(std::move(call)) {}
  void OnTimer(IUnknown*, void*) override { call_(); }

 private:
  const std::function<void()> call_;
};
}  // namespace

void Deadline::Set(uint32_t seconds, std::function<void()> onExpiry) {
  // Comes before the test for 0, so that a limit of 0 also ends an earlier wait.
  Cancel();
  if (seconds == 0) return;
  timer_ = GetTimerQueue()->CreateTimerSeconds(
      seconds, MakeObject<CallingTimer>(std::move(onExpiry)).Get(), nullptr);
}

void Deadline::SetMilliseconds(uint32_t milliseconds, std::function<void()> onExpiry) {
  Cancel();
  timer_ = GetTimerQueue()->CreateTimerMilliseconds(
      milliseconds, MakeObject<CallingTimer>(std::move(onExpiry)).Get(), nullptr);
}

void Deadline::Cancel() {
  if (timer_) GetTimerQueue()->CancelTimer(&timer_);
}

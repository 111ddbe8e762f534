/*
 * Runs a function once when a timer expires. Arm replaces the timer set before; Timer owns the
 * function and refers back to its Deadline, which cancels the timer before the function runs.
 */
#include "Library/VUtils/loop/Deadline.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/system/MonotonicClock.h"

class Deadline::Timer final : public VUnknown<ITimer> {
 public:
  Timer(Deadline& owner, std::function<void()> call) : owner_(owner), call_(std::move(call)) {}
  void OnTimer(IUnknown*, void*) override {
    owner_.Cancel();  // the call may set or destroy it
    call_();
  }

 private:
  Deadline& owner_;
  const std::function<void()> call_;
};

void Deadline::Set(uint32_t seconds, std::function<void()> onExpiry) {
  Arm(kFileTimeSecond * seconds, std::move(onExpiry));
}

void Deadline::SetMilliseconds(uint32_t milliseconds, std::function<void()> onExpiry) {
  Arm(kFileTimeMillisecond * milliseconds, std::move(onExpiry));
}

void Deadline::Arm(int64_t delay, std::function<void()> onExpiry) {
  const auto timer = MakeObject<Timer>(*this, std::move(onExpiry));
  // Must come before timers_ changes, because it cancels the old timer in the queue that timers_
  // names. With a delay of 0 this is all that happens.
  Cancel();
  timers_ = ownTimers_ ? ownTimers_.Get() : GetTimerQueue();
  if (timers_ && delay != 0) timer_ = timers_->CreateTimer(-delay, timer.Get(), nullptr);
}

void Deadline::Cancel() {
  if (timer_) timers_->CancelTimer(&timer_);
}

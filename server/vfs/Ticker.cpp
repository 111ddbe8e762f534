/*
 * Drives the callback from a timerfd in the remote loop: Start registers and arms it, SetInterval
 * re-arms it, and Stop takes it out before closing it.
 */
#include "server/vfs/Ticker.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include "Library/VUtils/loop/VSelector.h"
#include "server/vfs/CompletionWaiter.h"

bool Ticker::Start() {
  timer_ = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
  if (timer_ == -1 || !GetRemoteLoop().Register(timer_, this)) return false;
  GetRemoteLoop().SetWriteInterest(timer_, false);
  // Cleared because SetInterval skips an unchanged value, which would leave a restarted timer
  // unarmed.
  interval_ = 0;
  SetInterval(1);
  return true;
}

void Ticker::SetInterval(int seconds) {
  if (timer_ == -1 || seconds == interval_) return;
  interval_ = seconds;
  const itimerspec times = {.it_interval = {seconds, 0}, .it_value = {seconds, 0}};
  timerfd_settime(timer_, 0, &times, nullptr);
}

void Ticker::Stop() {
  const int timer = std::exchange(timer_, -1);
  if (timer == -1) return;
  GetRemoteLoop().Unregister(timer);
  close(timer);
}

void Ticker::OnCanRead(int fd) {
  uint64_t seconds;
  // Reading resets the descriptor's expiry count, so several missed periods make one tick.
  if (read(fd, &seconds, sizeof seconds) > 0) onTick_();
}

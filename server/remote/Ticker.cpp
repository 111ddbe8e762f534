/*
 * Turns a timerfd on the remote loop into calls of onTick_.
 */
#include "server/remote/Ticker.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include "Library/VUtils/loop/VSelector.h"
#include "server/vfs/CompletionWaiter.h"

bool Ticker::Start() {
  constexpr itimerspec kEverySecond = {.it_interval = {1, 0}, .it_value = {1, 0}};
  timer_ = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
  if (timer_ == -1 || timerfd_settime(timer_, 0, &kEverySecond, nullptr) != 0 ||
      !GetRemoteLoop().Register(timer_, this)) {
    return false;
  }
  GetRemoteLoop().SetWriteInterest(timer_, false);
  return true;
}

void Ticker::Stop() {
  // Clearing timer_ first makes a second Stop do nothing.
  const int timer = std::exchange(timer_, -1);
  if (timer == -1) return;
  GetRemoteLoop().Unregister(timer);
  close(timer);
}

void Ticker::OnCanRead(int fd) {
  uint64_t seconds;
  // One read takes the count of all seconds passed, so a late loop makes one call, not several.
  if (read(fd, &seconds, sizeof seconds) > 0) onTick_();
}

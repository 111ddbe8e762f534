#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"

// Calls a function once a second from the remote loop, which also runs while the process's timers
// don't. Seconds in which nobody ran that loop are left out.
class Ticker final : public VUnknown<ISelectable> {
 public:
  explicit Ticker(std::function<void()> onTick) : onTick_(std::move(onTick)) {}

  bool Start();  // false with the cause in the last error
  void Stop();

 private:
  void OnCanRead(int fd) override;
  void OnCanWrite(int) override {}

  const std::function<void()> onTick_;
  int timer_ = -1;
};

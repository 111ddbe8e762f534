#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"

// Calls a function again and again from the remote loop, which also runs while the process's timers
// don't. Ticks for which nobody ran that loop are left out.
class Ticker final : public VUnknown<ISelectable> {
 public:
  explicit Ticker(std::function<void()> onTick) : onTick_(std::move(onTick)) {}

  bool Start();                // once a second; false with the cause in the last error
  void SetPause(int seconds);  // until the next tick, and between all that follow
  void Stop();

 private:
  void OnCanRead(int fd) override;
  void OnCanWrite(int) override {}

  const std::function<void()> onTick_;
  int timer_ = -1;
  int pause_ = 0;
};

#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"

// Calls a function again and again, also while a caller waits for another server and the process's
// own timers stand still: the ticks come from the loop of the remote roots, which runs then, too.
// While that loop doesn't run, ticks are left out.
class Ticker final : public VUnknown<ISelectable> {
 public:
  explicit Ticker(std::function<void()> onTick) : onTick_(std::move(onTick)) {}

  bool Start();                   // once a second; false with the cause in the last error
  void SetInterval(int seconds);  // until the next tick, and between all later ones
  void Stop();

 private:
  void OnCanRead(int fd) override;
  void OnCanWrite(int) override {}

  const std::function<void()> onTick_;
  int timer_ = -1;
  int interval_ = 0;
};

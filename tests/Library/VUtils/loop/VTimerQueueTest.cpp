/*
 * Runs timers against a clock that the test moves by hand, so nothing really waits. After advances
 * the clock, sweeps the queue once and returns the names that fired, in order; OnTimer collects
 * them and lets a test change the queue from inside the sweep. The same clock drives the Deadline
 * objects, which sit on top of the queue.
 */
#include "Library/VUtils/loop/VTimerQueue.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Library/VUtils/loop/Deadline.h"
#include "tests/support/TestClock.h"

namespace {

class VTimerQueueTest : public testing::Test, public VUnknown<ITimer> {
 protected:
  // The name travels as the timer's data pointer and comes back in OnTimer, so it must outlive the
  // timer; string literals do. Zero seconds creates the entry without arming it.
  VTimerQueue::TimerEntry* Arm(uint32_t seconds, const char* name) {
    return queue_->CreateTimerSeconds(seconds, this, const_cast<char*>(name));
  }

  // The names of the timers that fire, `seconds` later.
  std::string After(int64_t seconds) {
    fired_.clear();
    now_ += seconds * kFileTimeSecond;
    clock_.Set(now_);
    queue_->RunDueTimers();
    return fired_;
  }

  void OnTimer(IUnknown*, void* data) override {
    fired_ += static_cast<const char*>(data);
    queue_->RunDueTimers();  // does nothing from here
    if (onTimer_) onTimer_(*static_cast<const char*>(data));
  }

  VFileTime now_ = 1'000 * kFileTimeSecond;
  TestClock clock_{now_};
  const VUnknownPointer<VTimerQueue> queue_ = MakeObject<VTimerQueue>();
  std::function<void(char name)> onTimer_;
  std::string fired_;
};

TEST_F(VTimerQueueTest, FiresInTheOrderOfArming) {
  auto *a = Arm(5, "a"), *b = Arm(1, "b"), *c = Arm(0, "c");
  EXPECT_EQ(After(0), "");
  EXPECT_EQ(queue_->GetWait(), 1'000);
  // Timer b was due four seconds before a, but within one sweep the order of arming counts, not
  // the due time.
  EXPECT_EQ(After(6), "ab");
  EXPECT_EQ(queue_->GetWait(), -1);

  queue_->SetTimer(c, now_ + 2 * kFileTimeSecond);  // absolute
  queue_->SetTimerSeconds(b, 1);
  queue_->SetTimerSeconds(c, 1);  // keeps its place
  EXPECT_EQ(After(1), "cb");

  queue_->SetTimerSeconds(a, 1);
  queue_->SetTimerSeconds(a, 0);
  EXPECT_EQ(queue_->GetWait(), -1);
  EXPECT_EQ(After(2), "");
  queue_->SetTimerSeconds(a, 1);
  queue_->Close();
  EXPECT_EQ(After(2), "");
  for (auto* entry : {a, b, c}) queue_->CancelTimer(&entry);
}

TEST_F(VTimerQueueTest, SettingTheClockBackDelaysNothing) {
  auto* a = Arm(5, "a");
  clock_.SetTimeOfDayBack(600 * kFileTimeSecond);
  EXPECT_EQ(queue_->GetWait(), 5'000);
  EXPECT_EQ(After(5), "a");
  queue_->CancelTimer(&a);
}

TEST_F(VTimerQueueTest, TimersMayChangeTheSweepTheyRunIn) {
  // Follows one sweep: a moves itself to +4 s, b is cancelled, c moves to +3 s, and d, armed for
  // the present moment, still fires. That gives "ad", then "c" at +3 s and "ad" again at +4 s,
  // where CancelTimer is handed a b that is already null.
  auto *a = Arm(1, "a"), *b = Arm(1, "b"), *c = Arm(1, "c"), *d = Arm(0, "d");
  onTimer_ = [&](char name) {
    if (name != 'a') return;
    queue_->SetTimerSeconds(a, 3);
    queue_->CancelTimer(&b);  // due, but doesn't fire
    queue_->SetTimerSeconds(c, 2);
    queue_->SetTimer(d, now_);  // within this call
  };
  EXPECT_EQ(After(1), "ad");
  EXPECT_EQ(b, nullptr);
  EXPECT_EQ(After(2), "c");
  EXPECT_EQ(After(1), "ad");
  for (auto* entry : {a, c, d}) queue_->CancelTimer(&entry);
}

TEST_F(VTimerQueueTest, DeadlineMaySetOrDestroyItselfWhenItExpires) {
  // Each callback holds a copy, so a count of 1 at the end proves that the callbacks were
  // destroyed.
  const auto held = std::make_shared<int>();
  std::optional<Deadline> deadline(queue_.Get());
  deadline->Set(1, [&, held] {
    fired_ += deadline->IsSet() ? "?" : "a";
    // Replaces the callback that is running, and the new one destroys its own Deadline before it
    // uses its captures again. The callable must therefore stay alive until its call returns.
    deadline->SetMilliseconds(2'000, [&, held] {
      deadline.reset();
      fired_ += "b";
    });
  });
  for (const char* expected : {"a", "", "b"}) EXPECT_EQ(After(1), expected);
  EXPECT_EQ(held.use_count(), 1);

  for (const bool isDestroyed : {false, true}) {
    deadline.emplace(queue_.Get());
    deadline->Set(1, [&, held] { fired_ += "?"; });
    isDestroyed ? deadline.reset() : deadline->Cancel();
    EXPECT_EQ(held.use_count(), 1);
    EXPECT_EQ(After(1), "");
  }
}

}  // namespace

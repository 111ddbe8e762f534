#pragma once

#include <cstdint>
#include <list>
#include <thread>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

class ITimer : public IUnknown {
 public:
  // `entry` is the VTimerQueue::TimerEntry that fell due; it may be armed again from here.
  virtual void OnTimer(IUnknown* entry, void* data) = 0;
};

// Timers on the event loop's thread, which must create the queue. The loop waits no longer than
// GetWait, and calls RunDueTimers after each wait. Timers that are due in one sweep fire in the
// order in which they were armed.
//
// Due times are in units of 100 ns: a VGetMonotonicTime when positive, from now when negative.
class VTimerQueue final : public VUnknown<IUnknown> {
 public:
  class TimerEntry final : public VUnknown<IUnknown> {
    friend class VTimerQueue;
    VUnknownPointer<ITimer> sink_;
    void* data_ = nullptr;
    int64_t due_ = 0;  // 0: not armed
    bool listed_ = false;
  };

  // The caller owns one reference, which CancelTimer releases. A due time of 0 creates an unarmed
  // timer.
  TimerEntry* CreateTimer(int64_t due, ITimer* sink, void* data);
  void SetTimer(TimerEntry* entry, int64_t due);  // 0 disarms it
  // The same in other units. No program calls these yet.
  TimerEntry* CreateTimerSeconds(uint32_t seconds, ITimer* sink, void* data);
  TimerEntry* CreateTimerMilliseconds(uint32_t milliseconds, ITimer* sink, void* data);
  void SetTimerSeconds(TimerEntry* entry, uint32_t seconds);
  // The sink isn't called through this entry again, not even in a sweep under way. Nulls *entry.
  void CancelTimer(TimerEntry** entry);

  void RunDueTimers();  // does nothing when called from a timer
  // Milliseconds until the first timer is due; -1 when none is armed.
  int GetWait() const;
  void Close() { closed_ = true; }  // nothing fires any more; no program calls this yet

 private:
  using EntryList = std::list<VUnknownPointer<TimerEntry>>;

  EntryList TakeDueEntries();
  void Fire(TimerEntry& entry);

  bool IsOnLoopThread() const { return std::this_thread::get_id() == thread_; }

  const std::thread::id thread_ = std::this_thread::get_id();
  EntryList entries_;  // the armed ones, and cancelled ones until the next sweep
  bool firing_ = false;
  bool closed_ = false;
};

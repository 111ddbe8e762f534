#include "Library/VUtils/loop/VTimerQueue.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "Library/VUtils/system/MonotonicClock.h"

static int64_t Now() {
  return static_cast<int64_t>(VGetMonotonicTime());
}

VTimerQueue::TimerEntry* VTimerQueue::CreateTimer(int64_t due, ITimer* sink, void* data) {
  TimerEntry* entry = new TimerEntry;
  entry->sink_ = sink;
  entry->data_ = data;
  if (due != 0) SetTimer(entry, due);
  return entry;
}

VTimerQueue::TimerEntry* VTimerQueue::CreateTimerSeconds(uint32_t seconds, ITimer* sink,
                                                         void* data) {
  return CreateTimer(-kFileTimeSecond * seconds, sink, data);
}

VTimerQueue::TimerEntry* VTimerQueue::CreateTimerMilliseconds(uint32_t milliseconds, ITimer* sink,
                                                              void* data) {
  return CreateTimer(-kFileTimeMillisecond * milliseconds, sink, data);
}

int VTimerQueue::GetWait() const {
  int64_t first = INT64_MAX;
  for (const VUnknownPointer<TimerEntry>& entry : entries_) {
    if (entry->due_ != 0) first = std::min(first, entry->due_);
  }
  if (first == INT64_MAX || closed_) return -1;
  const int64_t wait = (first - Now() + kFileTimeMillisecond - 1) / kFileTimeMillisecond;
  return static_cast<int>(std::clamp<int64_t>(wait, 0, INT32_MAX));
}

void VTimerQueue::SetTimer(TimerEntry* entry, int64_t due) {
  assert(IsOnLoopThread());
  entry->due_ = due < 0 ? Now() - due : due;
  if (entry->listed_ || due == 0) return;
  entry->listed_ = true;
  entries_.push_back(VUnknownPointer<TimerEntry>::Retain(entry));
}

void VTimerQueue::SetTimerSeconds(TimerEntry* entry, uint32_t seconds) {
  SetTimer(entry, -kFileTimeSecond * seconds);
}

void VTimerQueue::CancelTimer(TimerEntry** entry) {
  const VUnknownPointer<TimerEntry> cancelled(std::exchange(*entry, nullptr));
  if (!cancelled) return;
  assert(IsOnLoopThread());
  cancelled->due_ = 0;
  cancelled->sink_.Release();
}

void VTimerQueue::RunDueTimers() {
  if (firing_) return;
  firing_ = true;
  // Again until nothing is due: a timer may have armed another for a time that has passed.
  while (!closed_) {
    const EntryList due = TakeDueEntries();
    if (due.empty()) break;
    for (const VUnknownPointer<TimerEntry>& entry : due) Fire(*entry);
  }
  firing_ = false;
}

VTimerQueue::EntryList VTimerQueue::TakeDueEntries() {
  const int64_t now = Now();
  EntryList due;
  for (auto next = entries_.begin(); next != entries_.end();) {
    const auto entry = next++;
    if ((*entry)->due_ > now) continue;
    (*entry)->listed_ = false;
    due.splice(due.end(), entries_, entry);
  }
  return due;
}

void VTimerQueue::Fire(TimerEntry& entry) {
  // An earlier timer of this sweep may have cancelled it or armed it anew.
  if (closed_ || entry.due_ == 0 || entry.listed_) return;
  entry.due_ = 0;
  const VUnknownPointer<ITimer> sink = entry.sink_;
  sink->OnTimer(&entry, entry.data_);
}

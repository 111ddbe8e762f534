#pragma once

#include "Library/VUtils/system/MonotonicClock.h"

// Stands for data that was accepted and is still being written. A process that wants to end keeps
// running its event loop while such an object exists, unless the receiver has stalled for a minute.
class PendingOutput {
 public:
  PendingOutput();
  ~PendingOutput();
  PendingOutput(const PendingOutput&) = delete;
  PendingOutput& operator=(const PendingOutput&) = delete;

  void NoteProgress() { lastProgress_ = VGetMonotonicTime(); }
  bool HasStalled() const;

  static bool KeepsProcessAlive();
  static void StopWaiting();  // for good: the process was told to terminate

 private:
  VFileTime lastProgress_ = VGetMonotonicTime();
};

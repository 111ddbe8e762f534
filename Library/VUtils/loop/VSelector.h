#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

namespace Interface {
class VSelector : public ISelector, public IDeferredProcedureDispatcher {};
}  // namespace Interface

// The event loop of a process: poll() over registered descriptors, and work queued for its thread.
// It keeps no timers. A signal, queued work or Wake() ends its wait.
//
// Loops nest. A child has its own descriptors and queue, and the parent's RunOnce serves those too.
// Code that must wait for one of the child's events runs the child alone, even from inside a
// handler of the parent; nothing else runs meanwhile. The parent doesn't dispatch those events a
// second time.
class VSelector final : public VUnknown<Interface::VSelector> {
 public:
  // A child is served by `parent`, which must outlive it.
  explicit VSelector(VSelector* parent = nullptr);
  ~VSelector() override;
  VSelector(const VSelector&) = delete;
  VSelector& operator=(const VSelector&) = delete;

  bool Register(int fd, ISelectable* selectable) override;
  void Unregister(int fd) override;
  void SetReadInterest(int fd, bool on) override { SetInterest(fd, POLLIN, on); }
  void SetWriteInterest(int fd, bool on) override { SetInterest(fd, POLLOUT, on); }
  LoopResult RunOnce(int* error = nullptr, int timeoutMs = -1) override;
  void Stop() override;

  void Queue(IDeferredProcedure* procedure, void* context) override;
  void QueueCall(std::function<void()> call) override;
  bool IsDispatcherThread() const override;

  // Ends a wait, or the next one. For any thread and for signal handlers: it leaves errno alone.
  void Wake();

  // Call first after fork(): drops the parent process's wake-ups and queued calls. Registered
  // descriptors stay.
  void ResetAfterFork();

 private:
  struct Registration {
    VUnknownPointer<ISelectable> selectable;
    uint64_t serial = 0;  // tells a descriptor number registered anew from the old one
    int savedFlags = -1;  // of a descriptor that was blocking before
    short interest = 0;
  };

  // The descriptors of one wait, this loop's and its children's.
  struct Snapshot {
    struct Source {
      VSelector* loop;
      uint64_t serial;  // kWakeup or the registration
    };
    uint64_t number = 0;
    std::vector<pollfd> polled;
    std::vector<Source> sources;
  };
  static constexpr uint64_t kWakeup = 0;

  struct DeferredCalls;

  bool IsOnLoopThread() const;
  Registration* Find(int fd);
  void SetInterest(int fd, short event, bool on);
  std::function<void()> TakeQueuedCall();
  bool RunQueuedCalls();
  void AddTo(Snapshot& snapshot);
  void Dispatch(Snapshot& snapshot, int ready);
  bool Serves(const VSelector* loop) const;
  void OnReady(const pollfd& record, uint64_t serial);
  void Call(int fd, uint64_t serial, short event);

  VSelector* const parent_;
  std::vector<VSelector*> children_;
  std::vector<Registration> registrations_;  // by descriptor number
  uint64_t lastSerial_ = kWakeup;
  uint64_t snapshotNumber_ = 0;  // the latest that holds this loop's descriptors
  Snapshot spareSnapshot_;       // keeps its memory from turn to turn
  std::unique_ptr<DeferredCalls> queue_;
  std::atomic<int> wakeup_;  // an eventfd
  std::atomic<bool> stopped_ = false;
  std::atomic<std::thread::id> loopThread_{};
};

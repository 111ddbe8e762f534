#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

namespace Interface {
class VSelector : public ISelector, public IDeferredProcedureDispatcher {
 public:
  using ISelector::Stop;
};
}  // namespace Interface

// The event loop of a process: poll() over registered descriptors, and work queued for its thread. It
// keeps no timers and waits without limit; a signal, queued work or Wake() ends the wait.
//
// Loops nest. A child serves its own descriptors and its own queue; its parent's turn serves them as
// well, so that normally one loop does it all. Whoever must wait for something that the child brings
// turns the child alone, also from inside a handler that the parent called: nothing else runs
// meanwhile. What the child has served then is not served again by the parent's turn.
class VSelector final : public VUnknown<Interface::VSelector> {
 public:
  // A child is served by `parent`, which must outlive it.
  explicit VSelector(VSelector* parent = nullptr);
  ~VSelector() override;

  bool Register(int fd, ISelectable* selectable) override;
  void Unregister(int fd) override;
  void SetReadInterest(int fd, bool on) override;
  void SetWriteInterest(int fd, bool on) override;
  LoopResult RunOnce(int* error = nullptr, int timeoutMs = -1) override;
  void Stop() override { stopped_ = true; }

  void Queue(IDeferredProcedure* procedure, void* context) override;
  void QueueCall(std::function<void()> call) override;
  bool IsDispatcherThread() const override;

  // Ends a wait. For any thread and for signal handlers: it leaves errno alone.
  void Wake();

  // In a forked child, before anything else: the parent's wake-up pipe and queued work are not the
  // child's. Registrations stay.
  void ResetAfterFork();

 private:
  struct Registration {
    int fd;
    short interest;
    int savedFlags;
    uint64_t serial;  // tells a descriptor number registered anew from the old one
    VUnknownPointer<ISelectable> selectable;
  };
  struct Ready {
    VSelector* owner;
    uint64_t serial;
  };

  Registration* Find(int fd);
  Registration* FindSerial(uint64_t serial);
  void SetInterest(int fd, short events, bool on);
  void RunQueue();
  void Collect(std::vector<pollfd>& polled, std::vector<Ready>& owners);
  void Dispatch(const pollfd& record, uint64_t serial);
  void OpenPipe();
  void ClosePipe();
  void DrainPipe();

  VSelector* const parent_;
  std::vector<VSelector*> children_;
  std::vector<Registration> registrations_;
  uint64_t lastSerial_ = 0;
  uint64_t turns_ = 0;
  int wakeRead_ = -1;
  std::atomic<int> wakeWrite_ = -1;
  std::unique_ptr<std::mutex> queueMutex_;
  std::deque<std::function<void()>> queue_;
  std::atomic<bool> stopped_ = false;
  std::atomic<std::thread::id> loopThread_{};
};

#include "Library/VUtils/loop/VSelector.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <deque>
#include <mutex>

struct VSelector::DeferredCalls {
  std::mutex mutex;
  std::deque<std::function<void()>> calls;
};

// Without a descriptor left for it (-1) the loop still works: poll() passes over it, and queued
// work waits for the next signal or event.
static int OpenWakeup() {
  return eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
}

VSelector::VSelector(VSelector* parent)
    : parent_(parent), queue_(std::make_unique<DeferredCalls>()), wakeup_(OpenWakeup()) {
  if (parent_) parent_->children_.push_back(this);
}

VSelector::~VSelector() {
  if (parent_) std::erase(parent_->children_, this);
  close(wakeup_);
}

// Any thread may prepare a loop that hasn't run yet.
bool VSelector::IsOnLoopThread() const {
  return loopThread_ == std::thread::id() || IsDispatcherThread();
}

bool VSelector::Register(int fd, ISelectable* selectable) {
  assert(IsOnLoopThread());
  const int flags = fcntl(fd, F_GETFL);
  if (flags == -1) return false;
  const bool blocking = !(flags & O_NONBLOCK);
  if (blocking && fcntl(fd, F_SETFL, flags | O_NONBLOCK) == -1) return false;

  const size_t index = static_cast<size_t>(fd);
  if (index >= registrations_.size()) registrations_.resize(index + 1);
  registrations_[index] = {VUnknownPointer<ISelectable>::Retain(selectable), ++lastSerial_,
                           blocking ? flags : -1, POLLIN | POLLOUT};
  return true;
}

void VSelector::Unregister(int fd) {
  assert(IsOnLoopThread());
  Registration* registration = Find(fd);
  if (!registration) return;
  // Released last: the object may be destroyed with it, and call this loop from its destructor.
  const Registration ended = std::exchange(*registration, {});
  if (ended.savedFlags != -1) fcntl(fd, F_SETFL, ended.savedFlags);
}

VSelector::Registration* VSelector::Find(int fd) {
  if (fd < 0 || static_cast<size_t>(fd) >= registrations_.size()) return nullptr;
  Registration& registration = registrations_[static_cast<size_t>(fd)];
  return registration.selectable ? &registration : nullptr;
}

void VSelector::SetInterest(int fd, short event, bool on) {
  assert(IsOnLoopThread());
  Registration* registration = Find(fd);
  if (!registration) return;
  registration->interest =
      static_cast<short>(on ? registration->interest | event : registration->interest & ~event);
}

LoopResult VSelector::RunOnce(int* error, int timeoutMs) {
  if (error) *error = 0;
  bool ranCalls = false;
  while (RunQueuedCalls()) ranCalls = true;
  if (stopped_) return LoopResult::Stopped;

  // Taken out for this turn: if a handler runs this loop again, that turn uses another snapshot.
  Snapshot snapshot = std::move(spareSnapshot_);
  static std::atomic<uint64_t> lastNumber = 0;
  snapshot.number = ++lastNumber;
  snapshot.polled.clear();
  snapshot.sources.clear();
  AddTo(snapshot);

  // What the caller waits for may have come with the queued work.
  const int ready = poll(snapshot.polled.data(), snapshot.polled.size(), ranCalls ? 0 : timeoutMs);
  const int pollError = ready == -1 ? errno : 0;
  Dispatch(snapshot, ready);
  spareSnapshot_ = std::move(snapshot);

  if (error) *error = pollError;
  return pollError == 0 || pollError == EINTR ? LoopResult::Continue : LoopResult::PollFailed;
}

void VSelector::AddTo(Snapshot& snapshot) {
  snapshotNumber_ = snapshot.number;
  snapshot.polled.push_back({wakeup_, POLLIN, 0});
  snapshot.sources.push_back({this, kWakeup});
  for (size_t fd = 0; fd < registrations_.size(); ++fd) {
    const Registration& registration = registrations_[fd];
    // poll() reports errors and hang-ups unasked, so a descriptor without interest must stay out.
    if (registration.interest == 0) continue;
    snapshot.polled.push_back({static_cast<int>(fd), registration.interest, 0});
    snapshot.sources.push_back({this, registration.serial});
  }
  for (VSelector* child : children_) child->AddTo(snapshot);
}

void VSelector::Dispatch(Snapshot& snapshot, int ready) {
  for (size_t i = 0; ready > 0; ++i) {
    const pollfd& record = snapshot.polled[i];
    if (record.revents == 0) continue;
    --ready;
    // A handler may have destroyed the child loop, or run it. Then a newer snapshot has replaced
    // this one, and the next poll() reports what is still ready.
    const auto [loop, serial] = snapshot.sources[i];
    if (!Serves(loop) || loop->snapshotNumber_ != snapshot.number) continue;
    VUnknownPointer<VSelector>::Retain(loop)->OnReady(record, serial);
  }
}

bool VSelector::Serves(const VSelector* loop) const {
  return loop == this || std::any_of(children_.begin(), children_.end(),
                                     [loop](VSelector* child) { return child->Serves(loop); });
}

void VSelector::OnReady(const pollfd& record, uint64_t serial) {
  if (serial == kWakeup) {
    eventfd_t count;
    eventfd_read(record.fd, &count);
    return;
  }
  if (record.revents & POLLNVAL) {  // closed without Unregister
    Registration* registration = Find(record.fd);
    if (registration && registration->serial == serial) Unregister(record.fd);
    return;
  }
  constexpr short kForBoth = POLLERR | POLLHUP;
  if (record.revents & (POLLIN | kForBoth)) Call(record.fd, serial, POLLIN);
  if (record.revents & (POLLOUT | kForBoth)) Call(record.fd, serial, POLLOUT);
}

void VSelector::Call(int fd, uint64_t serial, short event) {
  // Handlers called earlier in this turn may have changed the registration.
  const Registration* registration = Find(fd);
  if (!registration || registration->serial != serial || !(registration->interest & event)) return;
  const VUnknownPointer<ISelectable> selectable = registration->selectable;
  if (event == POLLIN) {
    selectable->OnCanRead(fd);
  } else {
    selectable->OnCanWrite(fd);
  }
}

void VSelector::Stop() {
  stopped_ = true;
  Wake();
}

void VSelector::Wake() {
  const int error = errno;
  eventfd_write(wakeup_, 1);
  errno = error;
}

void VSelector::Queue(IDeferredProcedure* procedure, void* context) {
  QueueCall([held = VUnknownPointer<IDeferredProcedure>::Retain(procedure), context] {
    held->Run(context);
  });
}

void VSelector::QueueCall(std::function<void()> call) {
  {
    const std::lock_guard lock(queue_->mutex);
    queue_->calls.push_back(std::move(call));
  }
  // The loop's own thread empties the queue before it waits.
  if (!IsDispatcherThread()) Wake();
}

bool VSelector::IsDispatcherThread() const {
  return loopThread_ == std::this_thread::get_id();
}

std::function<void()> VSelector::TakeQueuedCall() {
  const std::lock_guard lock(queue_->mutex);
  if (queue_->calls.empty()) return {};
  std::function<void()> call = std::move(queue_->calls.front());
  queue_->calls.pop_front();
  return call;
}

// Whether any call was queued.
bool VSelector::RunQueuedCalls() {
  loopThread_ = std::this_thread::get_id();
  bool ran = false;
  while (const std::function<void()> call = TakeQueuedCall()) {
    call();
    ran = true;
  }
  for (size_t i = 0; i < children_.size(); ++i) {  // which a call may change
    ran |= VUnknownPointer<VSelector>::Retain(children_[i])->RunQueuedCalls();
  }
  return ran;
}

void VSelector::ResetAfterFork() {
  // The old queue stays as it is: another thread may have held its lock, and the calls may belong
  // to threads that this process doesn't have. The list keeps leak checkers quiet.
  static auto& leftBehind = *new std::vector<DeferredCalls*>;
  leftBehind.push_back(queue_.release());
  queue_ = std::make_unique<DeferredCalls>();
  close(wakeup_.exchange(-1));  // first, so that there is a descriptor for the new one
  wakeup_ = OpenWakeup();
  Wake();               // for signals since the fork, which have woken the parent
  snapshotNumber_ = 0;  // what the parent found ready is the parent's to serve
  for (VSelector* child : children_) child->ResetAfterFork();
}

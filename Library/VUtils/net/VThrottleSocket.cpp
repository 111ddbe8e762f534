#include "Library/VUtils/net/VThrottleSocket.h"

#include <algorithm>
#include <utility>

using BufferPointer = VUnknownPointer<IBuffer>;

VThrottleSocket::VThrottleSocket(VThrottleSocketSink* meter, ISocket* inner, VTimerQueue* timers,
                                 uint32_t rate)
    : meter_(VUnknownPointer<VThrottleSocketSink>::Retain(meter)),
      holdsBack_(timers != nullptr),
      bytesPerSecond_(std::min(rate, UINT32_MAX / 1024) * 1024),
      inner_(SocketPointer::Retain(inner)),
      writes_{meter->sent, {}, false, Deadline(timers)},
      reads_{meter->received, {}, false, Deadline(timers)} {}

void VThrottleSocket::Wrap(ISocket** socket, ISocketSink* sink) {
  inner_ = SocketPointer(std::exchange(*socket, this));
  AddRef();
  SetSink(sink);
}

uint32_t VThrottleSocket::QueryInterface(const InterfaceId& id, void** out) {
  return inner_ ? inner_->QueryInterface(id, out) : VUnknown::QueryInterface(id, out);
}

void VThrottleSocket::SetSink(ISocketSink* sink) {
  inner_->SetSink(sink ? this : nullptr);
  sink_ = sink;
}

void VThrottleSocket::Close() {
  const auto self = VUnknownPointer<VThrottleSocket>::Retain(this);
  // The inner socket completes them all, in order.
  writes_.timer.Cancel();
  for (const Lane::Item& write : std::exchange(writes_.held, {})) write.pass();
  inner_->Close();
}

// ---- Passing things on when the budget allows. ----

void VThrottleSocket::Pass(Lane& lane, uint64_t bytes, std::function<void()> pass) {
  lane.held.push_back({bytes, std::move(pass)});
  PassHeld(lane);
}

void VThrottleSocket::PassHeld(Lane& lane) {
  if (lane.passing || lane.timer.IsSet()) return;  // their turn comes after the first one's
  const auto self = VUnknownPointer<VThrottleSocket>::Retain(this);
  lane.passing = true;
  while (!lane.held.empty() && TakeBudget(lane)) {
    const Lane::Item first = std::move(lane.held.front());
    lane.held.pop_front();
    first.pass();
  }
  lane.passing = false;
}

// For the first one that is held. False if it must wait; the timer is then set.
bool VThrottleSocket::TakeBudget(Lane& lane) {
  const uint64_t bytes = lane.held.front().bytes;
  const int32_t wait = lane.meter.Request(bytesPerSecond_, bytes);
  if (wait == 0) return true;
  if (!holdsBack_) {
    lane.meter.Count(bytes);
    return true;
  }
  lane.timer.SetMilliseconds(
      static_cast<uint32_t>(wait),
      [self = VUnknownPointer<VThrottleSocket>::Retain(this), &lane] { self->PassHeld(lane); });
  return false;
}

// ---- Requests on their way to the inner socket. ----

void VThrottleSocket::Write(void* context, IBuffer* buffer) {
  Pass(writes_, buffer->GetDataLength(),
       [=, this, held = BufferPointer::Retain(buffer)] { inner_->Write(context, held.Get()); });
}

void VThrottleSocket::WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) {
  Pass(writes_, buffer->GetDataLength(),
       [=, this, held = BufferPointer::Retain(buffer), address = AddressPointer::Retain(to)] {
         inner_->WriteTo(context, address.Get(), held.Get());
       });
}

// ---- Outcomes on their way to the sink. ----

void VThrottleSocket::OnRead(void* context, SocketStatus status, IBuffer* buffer) {
  Pass(reads_, buffer->GetDataLength(), [=, this, held = BufferPointer::Retain(buffer)] {
    if (const auto sink = sink_) sink->OnRead(context, status, held.Get());
  });
}

void VThrottleSocket::OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) {
  if (const auto sink = sink_) sink->OnWrite(context, status, buffer, bytes);
}

void VThrottleSocket::OnConnect(void* context, SocketStatus status) {
  if (const auto sink = sink_) sink->OnConnect(context, status);
}

void VThrottleSocket::OnShutdown(SocketStatus status) {
  const auto sink = sink_;
  if (auto* face = dynamic_cast<IShutdownSocketSink*>(sink.Get())) face->OnShutdown(status);
}

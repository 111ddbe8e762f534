/*
 * Closes a socket at once if nothing is unacknowledged, else hands it to a Lingerer. That shuts
 * down the sending side, keeps reading to throw input away, and checks the unacknowledged bytes on
 * a timer. It closes when none are left, when they have stopped shrinking for too long, or when a
 * read brings no data.
 */
#include "Library/VUtils/net/LingeringClose.h"

#include <utility>

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/net/TcpState.h"
#include "Library/VUtils/objects/VBasicBuffer.h"

namespace {

// The socket and the timer hold it.
class Lingerer final : public VUnknown<ISocketSink> {
 public:
  void Start(const SocketPointer& socket) {
    constexpr size_t kReadSize = 64 * 1024;
    socket_ = socket;
    LookLater();
    socket->SetSink(this);
    socket->Shutdown(SHUT_WR);
    socket->Read(nullptr, MakeObject<VBasicBuffer>(kReadSize).Get());
  }

 private:
  void OnRead(void*, SocketStatus, IBuffer* buffer) override {
    if (!socket_) return;
    if (buffer->GetDataLength() > 0) {
      socket_->Read(nullptr, buffer);
    } else {
      Close();
    }
  }
  void OnWrite(void*, SocketStatus, IBuffer*, uint64_t) override {}
  void OnConnect(void*, SocketStatus) override {}

  // No event tells that the kernel's queue has drained.
  void LookLater() {
    timer_.Set(1, [self = VUnknownPointer<Lingerer>::Retain(this)] { self->Look(); });
  }

  void Look() {
    const uint64_t left = GetUnacknowledgedBytes(*socket_);
    // left_ starts at the maximum, so the first look counts as progress.
    if (left < std::exchange(left_, left)) pending_.NoteProgress();
    if (left == 0 || pending_.HasStalled()) return Close();
    LookLater();
  }

  void Close() {
    // Cancelling the timer and closing the socket can drop the last references while members are
    // still in use. socket_ is emptied before the close, so an OnRead that comes later does
    // nothing.
    const auto self = VUnknownPointer<Lingerer>::Retain(this);
    timer_.Cancel();
    std::exchange(socket_, {})->Close();
  }

  SocketPointer socket_;
  Deadline timer_;
  uint64_t left_ = UINT64_MAX;
  PendingOutput pending_;
};

}  // namespace

void CloseWhenDelivered(const SocketPointer& socket) {
  if (GetUnacknowledgedBytes(*socket) == 0) return socket->Close();
  MakeObject<Lingerer>()->Start(socket);
}

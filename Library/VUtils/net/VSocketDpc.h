#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"

// One completion of a socket's request on its way through the event loop. A socket that decides an
// outcome inside its owner's call queues one, so that the owner isn't called back from there:
//
//   QueueSocketDpc<VOnReadSocketDpc>(dispatcher, sink, context, status, buffer);
//
// Each keeps its sink and its buffer until it has run. Either may be null.
class VSocketDpc : public VUnknown<IDeferredProcedure> {
 public:
  // `bytes` is for writes.
  VSocketDpc(ISocketSink* sink, void* context, SocketStatus status, IBuffer* buffer,
             uint64_t bytes = 0)
      : sink_(VUnknownPointer<ISocketSink>::Retain(sink)),
        context_(context),
        status_(status),
        buffer_(VUnknownPointer<IBuffer>::Retain(buffer)),
        bytes_(bytes) {}

 protected:
  const VUnknownPointer<ISocketSink> sink_;
  void* const context_;
  const SocketStatus status_;
  const VUnknownPointer<IBuffer> buffer_;
  const uint64_t bytes_;
};

class VOnReadSocketDpc final : public VSocketDpc {
 public:
  using VSocketDpc::VSocketDpc;
  void Run(void*) override {
    if (sink_) sink_->OnRead(context_, status_, buffer_.Get());
  }
};

class VOnWriteSocketDpc final : public VSocketDpc {
 public:
  using VSocketDpc::VSocketDpc;
  void Run(void*) override {
    if (sink_) sink_->OnWrite(context_, status_, buffer_.Get(), bytes_);
  }
};

// A refused ReadFrom, which has no sender to tell of.
class VOnReadFromSocketDpc final : public VSocketDpc {
 public:
  using VSocketDpc::VSocketDpc;
  void Run(void*) override {
    if (const auto sink = QueryFor<IReadFromSocketSink>(sink_.Get())) {
      sink->OnReadFrom(context_, status_, buffer_.Get(), nullptr);
    }
  }
};

template <class Dpc>
void QueueSocketDpc(IDeferredProcedureDispatcher* dispatcher, ISocketSink* sink, void* context,
                    SocketStatus status, IBuffer* buffer, uint64_t bytes = 0) {
  dispatcher->Queue(MakeObject<Dpc>(sink, context, status, buffer, bytes).Get(), nullptr);
}

#pragma once

#include <deque>
#include <functional>

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/net/VThrottleSocketSink.h"
#include "Library/VUtils/objects/VUnknown.h"

namespace Interface {
class VThrottleSocket : public ISocket,
                        public ISocketSink,
                        public IShutdownSocketSink,
                        public IWrapperSocket {};
}  // namespace Interface

// Limits the bandwidth of the socket that it wraps. Writes are held back before they reach that
// socket, and data read before it reaches the sink, while the connection is ahead of its budget.
// Both keep their order; everything else passes at once.
class VThrottleSocket final : public VUnknown<Interface::VThrottleSocket> {
 public:
  // `inner` may come later, through Wrap. The rate is in KiB per second, for each direction.
  // Without `timers` nothing is held back, only counted.
  VThrottleSocket(VThrottleSocketSink* meter, ISocket* inner, VTimerQueue* timers, uint32_t rate);

  void Wrap(ISocket** socket, ISocketSink* sink) override;
  // The inner socket's interfaces.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override;

  void Write(void* context, IBuffer* buffer) override;
  void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) override;
  void SetSink(ISocketSink* sink) override;
  // The sink stays set, and still gets the data that was read and held back.
  void Close() override;

  void Read(void* context, IBuffer* buffer) override { inner_->Read(context, buffer); }
  void ReadFrom(void* context, IBuffer* buffer) override { inner_->ReadFrom(context, buffer); }
  void SetListenSink(IListenSocketSink* sink) override { inner_->SetListenSink(sink); }
  SocketStatus Create(IInternetAddress* address) override { return inner_->Create(address); }
  SocketStatus Bind(void* context, IInternetAddress* address) override {
    return inner_->Bind(context, address);
  }
  SocketStatus Listen(int backlog) override { return inner_->Listen(backlog); }
  void Accept(void* context) override { inner_->Accept(context); }
  void Connect(void* context, IInternetAddress* address) override {
    inner_->Connect(context, address);
  }
  void ConnectToHost(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override {
    inner_->ConnectToHost(context, host, port, observer);
  }
  void ConnectByName(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override {
    inner_->ConnectByName(context, host, port, observer);
  }
  SocketStatus Shutdown(int how) override { return inner_->Shutdown(how); }
  SocketStatus SetInheritable(bool inheritable) override {
    return inner_->SetInheritable(inheritable);
  }
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level) override {
    return inner_->SetOption(option, value, length, level);
  }
  SocketStatus GetOption(int option, void* value, socklen_t* length, int level) override {
    return inner_->GetOption(option, value, length, level);
  }
  SocketStatus GetPeerAddress(IInternetAddress** out) override {
    return inner_->GetPeerAddress(out);
  }
  SocketStatus GetLocalAddress(IInternetAddress** out) override {
    return inner_->GetLocalAddress(out);
  }

 private:
  // What waits for its budget in one direction.
  struct Lane {
    struct Item {
      uint64_t bytes;
      std::function<void()> pass;
    };
    TransferRateMeter& meter;
    std::deque<Item> held;
    bool passing = false;
    Deadline timer;  // while the first one waits
  };

  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;
  void OnShutdown(SocketStatus status) override;

  void Pass(Lane& lane, uint64_t bytes, std::function<void()> pass);
  void PassHeld(Lane& lane);
  bool TakeBudget(Lane& lane);

  const VUnknownPointer<VThrottleSocketSink> meter_;
  const bool holdsBack_;
  const uint32_t bytesPerSecond_;
  SocketPointer inner_;  // kept after Close, so that later requests fail there
  VUnknownPointer<ISocketSink> sink_;
  Lane writes_;
  Lane reads_;
};

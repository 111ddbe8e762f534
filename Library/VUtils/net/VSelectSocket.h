#pragma once

#include <deque>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"

namespace Interface {
class VSelectSocket : public ISocket, public ISelectable, public IHostnameResolverSink {};
}  // namespace Interface

// The system's socket: one non-blocking, close-on-exec descriptor driven by an event loop.
// Everything happens on the loop's thread, so there is no lock. A sink may call any operation of
// the socket from inside a callback, and release it.
class VSelectSocket final : public VUnknown<Interface::VSelectSocket> {
 public:
  // Name look-ups of this socket return to `selector` too.
  explicit VSelectSocket(VSelector* selector);
  ~VSelectSocket() override;

  void Read(void* context, IBuffer* buffer) override;
  void Write(void* context, IBuffer* buffer) override;
  void Close() override;
  void SetSink(ISocketSink* sink) override;
  void SetListenSink(IListenSocketSink* sink) override;
  SocketStatus Create(IInternetAddress* address) override;
  SocketStatus Bind(void* context, IInternetAddress* address) override;
  SocketStatus Listen(int backlog) override;
  void Accept(void* context) override;
  void Connect(void* context, IInternetAddress* address) override;
  void ConnectToHost(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override;
  void ConnectByName(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override;
  SocketStatus Shutdown(int how) override;
  SocketStatus SetInheritable(bool inheritable) override;
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level) override;
  SocketStatus GetOption(int option, void* value, socklen_t* length, int level) override;
  SocketStatus GetPeerAddress(IInternetAddress** out) override;
  SocketStatus GetLocalAddress(IInternetAddress** out) override;
  void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) override;
  void ReadFrom(void* context, IBuffer* buffer) override;

  // Before Create. A socket belongs to the user as whom the process makes or accepts it: `run` must
  // call `step` as that user.
  void SetRunAsOwner(std::function<void(const std::function<void()>& step)> run) {
    runAsOwner_ = std::move(run);
  }
  // Takes over a connected descriptor.
  bool Adopt(int descriptor);
  int GetDescriptor() const { return descriptor_; }

 private:
  struct Request {
    void* context;
    VUnknownPointer<IBuffer> buffer;
    AddressPointer to;  // WriteTo only
    bool readFrom = false;
  };

  void OnCanRead(int fd) override;
  void OnCanWrite(int fd) override;
  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override;

  void AddRead(Request request);
  void AddWrite(Request request);
  bool ReadNext();
  bool WriteNext();
  void AcceptNext();

  void CreateAndConnect(void* context, IInternetAddress* address);
  SocketStatus StartConnecting(IInternetAddress* address);
  bool FinishConnecting();

  int MakeDescriptor(const std::function<int()>& make) const;
  void Finish();
  void FailLater(std::function<void(ISocketSink& sink)> report);
  SocketStatus Watch();
  void SetReadInterest(bool on);
  void SetWriteInterest(bool on);

  void ReportConnect(void* context, SocketStatus status);
  void ReportRead(const Request& request, SocketStatus status, IInternetAddress* from);
  static void Complete(ISocketSink& sink, const Request& read, SocketStatus status,
                       IInternetAddress* from);
  void ReportWrite(const Request& request, SocketStatus status, uint64_t bytes);
  void ReportAcceptFailure(void* context, SocketStatus status);

  const VUnknownPointer<VSelector> selector_;
  VUnknownPointer<ISocketSink> sink_;
  VUnknownPointer<IListenSocketSink> listenSink_;
  // Told of the failure of requests that are made after Close. No reference is held: only the sink,
  // or what it owns, may make them.
  ISocketSink* sinkAfterClose_ = nullptr;
  IListenSocketSink* listenSinkAfterClose_ = nullptr;
  std::function<void(const std::function<void()>&)> runAsOwner_;
  int descriptor_ = -1;
  bool closed_ = false;
  bool watched_ = false;
  bool listening_ = false;
  bool resolving_ = false;
  bool connecting_ = false;
  void* connectContext_ = nullptr;
  std::deque<void*> accepts_;
  std::deque<Request> reads_;
  std::deque<Request> writes_;
  uint64_t bytesSent_ = 0;  // of the first write
};

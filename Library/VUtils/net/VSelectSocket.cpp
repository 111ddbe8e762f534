#include "Library/VUtils/net/VSelectSocket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cassert>
#include <cerrno>
#include <memory>
#include <utility>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/ProcessNetwork.h"

// A busy socket goes on without another poll(), but leaves the others their turn.
static constexpr int kRequestsPerTurn = 16;

// A look-up under way, and the observer that the caller gave for it.
struct PendingLookup {
  void* context;
  VUnknownPointer<IHostnameResolverSink> observer;
};

static SocketStatus Outcome(ssize_t result) {
  return result == -1 ? static_cast<SocketStatus>(errno) : 0;
}

// The loop calls again when the descriptor is ready.
static bool MustComeAgain(SocketStatus status) {
  return status == EAGAIN || status == EINTR;
}

static AddressPointer ParseNumeric(const char* host, uint16_t port) {
  return IsNumericAddress(host) ? CreateInternetAddressFromText(host, port) : AddressPointer();
}

VSelectSocket::VSelectSocket(VSelector* selector)
    : selector_(VUnknownPointer<VSelector>::Retain(selector)) {}

VSelectSocket::~VSelectSocket() {
  Finish();
}

void VSelectSocket::Close() {
  const auto self = VUnknownPointer<VSelectSocket>::Retain(this);
  Finish();
}

void VSelectSocket::Finish() {
  if (std::exchange(closed_, true)) return;
  if (watched_) selector_->Unregister(descriptor_);
  watched_ = false;
  sinkAfterClose_ = sink_.Get();
  listenSinkAfterClose_ = listenSink_.Get();

  const bool wasConnecting = connecting_ || resolving_;
  connecting_ = resolving_ = false;
  if (wasConnecting) ReportConnect(connectContext_, msg::OperationAborted);
  for (const Request& request : std::exchange(writes_, {})) {
    ReportWrite(request, msg::SocketClosed, 0);
  }
  for (const Request& request : std::exchange(reads_, {})) {
    request.buffer->SetDataLength(0);
    ReportRead(request, msg::SocketClosed, nullptr);
  }
  for (void* context : std::exchange(accepts_, {})) {
    ReportAcceptFailure(context, msg::SocketClosed);
  }
  sink_.Release();
  listenSink_.Release();
  if (descriptor_ != -1) close(std::exchange(descriptor_, -1));
}

// From the loop, so that a sink which repeats its request doesn't recurse.
void VSelectSocket::FailLater(std::function<void(ISocketSink& sink)> report) {
  if (!sinkAfterClose_) return;
  selector_->QueueCall([sink = VUnknownPointer<ISocketSink>::Retain(sinkAfterClose_),
                        report = std::move(report)] { report(*sink); });
}

void VSelectSocket::SetSink(ISocketSink* sink) {
  if (closed_) sinkAfterClose_ = sink;
  sink_ = closed_ ? nullptr : sink;
}

void VSelectSocket::SetListenSink(IListenSocketSink* sink) {
  if (closed_) listenSinkAfterClose_ = sink;
  listenSink_ = closed_ ? nullptr : sink;
}

// ---- Setting up. ----

int VSelectSocket::MakeDescriptor(const std::function<int()>& make) const {
  if (!runAsOwner_) return make();
  int descriptor = -1, error = 0;
  runAsOwner_([&] {
    descriptor = make();
    error = errno;
  });
  errno = error;
  return descriptor;
}

SocketStatus VSelectSocket::Create(IInternetAddress* address) {
  if (closed_) return EBADF;
  const int type = address->GetSocketType();
  // Non-blocking from birth: forked processes share the flag, so a process that switched it on and
  // off again would make the others block.
  descriptor_ = MakeDescriptor([&] {
    return socket(address->GetFamily(), type | SOCK_NONBLOCK | SOCK_CLOEXEC,
                  address->GetProtocol());
  });
  if (descriptor_ == -1) return Outcome(-1);
  // A stream has nothing to tell before it listens or connects.
  return type == SOCK_STREAM ? 0 : Watch();
}

SocketStatus VSelectSocket::Bind(void* context, IInternetAddress* address) {
  const sockaddr* name = nullptr;
  socklen_t size = 0;
  address->GetSockAddr(&name, &size);
  const SocketStatus status = Outcome(bind(descriptor_, name, size));

  auto sink = QueryFor<IBindSocketSink>(listenSink_.Get());
  if (!sink) sink = QueryFor<IBindSocketSink>(sink_.Get());
  if (!sink) return status;
  sink->OnBind(context, status);
  return msg::IoPending;
}

SocketStatus VSelectSocket::Listen(int backlog) {
  if (listen(descriptor_, backlog) == -1) return Outcome(-1);
  listening_ = true;
  return Watch();
}

bool VSelectSocket::Adopt(int descriptor) {
  if (watched_) selector_->Unregister(descriptor_);
  watched_ = false;
  if (descriptor_ != -1) close(descriptor_);
  descriptor_ = descriptor;
  if (Watch() == 0) return true;
  Close();
  return false;
}

SocketStatus VSelectSocket::Watch() {
  if (watched_) return 0;
  if (closed_) return EBADF;
  if (!selector_->Register(descriptor_, this)) return Outcome(-1);
  watched_ = true;
  SetReadInterest(!reads_.empty() || !accepts_.empty());
  SetWriteInterest(!writes_.empty());
  return 0;
}

void VSelectSocket::SetReadInterest(bool on) {
  if (watched_) selector_->SetReadInterest(descriptor_, on);
}

void VSelectSocket::SetWriteInterest(bool on) {
  if (watched_) selector_->SetWriteInterest(descriptor_, on);
}

// ---- Connecting. ----

void VSelectSocket::ConnectToHost(void* context, const char* host, uint16_t port,
                                  IHostnameResolverSink* observer) {
  const AddressPointer address = ParseNumeric(host, port);
  if (!address) return ConnectByName(context, host, port, observer);
  Connect(context, address.Get());
}

void VSelectSocket::ConnectByName(void* context, const char* host, uint16_t port,
                                  IHostnameResolverSink* observer) {
  if (closed_) return Connect(context, nullptr);
  if (const AddressPointer address = ParseNumeric(host, port)) {
    return CreateAndConnect(context, address.Get());
  }
  assert(!resolving_ && !connecting_);  // the earlier request would never complete
  resolving_ = true;
  connectContext_ = context;
  auto* lookup =
      new PendingLookup{context, VUnknownPointer<IHostnameResolverSink>::Retain(observer)};
  GetServerHostnameResolver()->ResolveName(this, lookup, host, port, IPPROTO_TCP, selector_.Get());
}

void VSelectSocket::OnResolved(void* context, const IReportMessageParams* status,
                               const HostnameResolution* result) {
  const std::unique_ptr<PendingLookup> lookup(static_cast<PendingLookup*>(context));
  if (lookup->observer) lookup->observer->OnResolved(lookup->context, status, result);
  if (!std::exchange(resolving_, false)) return;  // Close has completed the request
  if (status->GetMessageId() != 0) return ReportConnect(lookup->context, status->GetMessageId());
  CreateAndConnect(lookup->context, result->addresses.front().Get());
}

void VSelectSocket::CreateAndConnect(void* context, IInternetAddress* address) {
  const SocketStatus status = descriptor_ == -1 ? Create(address) : 0;
  if (status != 0) return ReportConnect(context, status);
  Connect(context, address);
}

void VSelectSocket::Connect(void* context, IInternetAddress* address) {
  if (closed_) {
    return FailLater([=](ISocketSink& sink) { sink.OnConnect(context, msg::SocketClosed); });
  }
  assert(!connecting_);  // the earlier request would never complete
  const SocketStatus status = StartConnecting(address);
  if (status != 0) return ReportConnect(context, status);
  connecting_ = true;
  connectContext_ = context;
  SetWriteInterest(true);  // the outcome arrives that way, an immediate success too
}

SocketStatus VSelectSocket::StartConnecting(IInternetAddress* address) {
  if (const SocketStatus status = Watch()) return status;
  const sockaddr* name = nullptr;
  socklen_t size = 0;
  address->GetSockAddr(&name, &size);
  const SocketStatus status = Outcome(connect(descriptor_, name, size));
  return status == EINPROGRESS ? 0 : status;
}

// False when there is no connection.
bool VSelectSocket::FinishConnecting() {
  connecting_ = false;
  int error = 0;
  socklen_t size = sizeof error;
  if (const SocketStatus status = GetOption(SO_ERROR, &error, &size, SOL_SOCKET)) error = status;
  ReportConnect(connectContext_, error);
  return error == 0;
}

void VSelectSocket::ReportConnect(void* context, SocketStatus status) {
  if (const auto sink = sink_) sink->OnConnect(context, status);
}

// ---- Accepting. ----

void VSelectSocket::Accept(void* context) {
  if (closed_) {
    return selector_->QueueCall(
        [=, sink = VUnknownPointer<IListenSocketSink>::Retain(listenSinkAfterClose_)] {
          if (sink) sink->OnAccept(context, msg::SocketClosed, nullptr, nullptr, nullptr);
        });
  }
  accepts_.push_back(context);
  SetReadInterest(true);
}

void VSelectSocket::AcceptNext() {
  if (accepts_.empty()) return SetReadInterest(false);
  sockaddr_storage name;
  socklen_t size = sizeof name;
  const int descriptor = MakeDescriptor([&] {
    return accept4(descriptor_, reinterpret_cast<sockaddr*>(&name), &size,
                   SOCK_NONBLOCK | SOCK_CLOEXEC);
  });
  SocketStatus status = Outcome(descriptor);
  if (MustComeAgain(status)) return;

  void* context = accepts_.front();
  accepts_.pop_front();
  if (status != 0) {
    // The connection may still be waiting, and fail again at once: the next Accept decides when to
    // go on.
    SetReadInterest(false);
    return ReportAcceptFailure(context, status);
  }

  const auto socket = MakeObject<VSelectSocket>(selector_.Get());
  socket->Adopt(descriptor);
  AddressPointer local;
  AddressPointer peer = UnmapIPv4(CreateInternetAddress(reinterpret_cast<sockaddr*>(&name), size));
  status = peer ? socket->GetLocalAddress(local.Receive()) : msg::AddressTypeNotSupported;
  if (status != 0) {
    socket->Close();
    return ReportAcceptFailure(context, status);
  }
  if (const auto sink = listenSink_) {
    sink->OnAccept(context, 0, socket.Get(), local.Get(), peer.Get());
  } else {
    socket->Close();
  }
}

void VSelectSocket::ReportAcceptFailure(void* context, SocketStatus status) {
  if (const auto sink = listenSink_) sink->OnAccept(context, status, nullptr, nullptr, nullptr);
}

// ---- Reading. ----

void VSelectSocket::Read(void* context, IBuffer* buffer) {
  AddRead({context, VUnknownPointer<IBuffer>::Retain(buffer), {}, false});
}

void VSelectSocket::ReadFrom(void* context, IBuffer* buffer) {
  AddRead({context, VUnknownPointer<IBuffer>::Retain(buffer), {}, true});
}

void VSelectSocket::AddRead(Request request) {
  if (closed_) {
    request.buffer->SetDataLength(0);
    return FailLater(
        [=](ISocketSink& sink) { Complete(sink, request, msg::SocketClosed, nullptr); });
  }
  reads_.push_back(std::move(request));
  SetReadInterest(true);
}

void VSelectSocket::OnCanRead(int fd) {
  const auto self = VUnknownPointer<VSelectSocket>::Retain(this);
  if (connecting_ && !FinishConnecting()) return;
  if (listening_) return AcceptNext();
  for (int left = kRequestsPerTurn; left > 0 && !reads_.empty(); --left) {
    if (!ReadNext()) break;
  }
  if (reads_.empty()) SetReadInterest(false);
  // There mostly is room for the answer: it needn't wait for another poll().
  if (!writes_.empty()) OnCanWrite(fd);
}

// Whether the next read may find something too: more data, the end of the stream or an error.
bool VSelectSocket::ReadNext() {
  IBuffer& buffer = *reads_.front().buffer;
  const bool wantsSender = reads_.front().readFrom;
  sockaddr_storage name;
  socklen_t size = sizeof name;
  const ssize_t received = recvfrom(descriptor_, buffer.GetData(), buffer.GetCapacity(), 0,
                                    wantsSender ? reinterpret_cast<sockaddr*>(&name) : nullptr,
                                    wantsSender ? &size : nullptr);
  const SocketStatus status = Outcome(received);
  if (MustComeAgain(status)) return false;

  const Request request = std::move(reads_.front());
  reads_.pop_front();
  const size_t length = status == 0 ? static_cast<size_t>(received) : 0;
  const bool goOn = length == 0 || length == buffer.GetCapacity();
  buffer.SetDataLength(length);
  AddressPointer from;
  if (wantsSender && status == 0) {
    from = CreateInternetAddress(reinterpret_cast<sockaddr*>(&name), size);
  }
  ReportRead(request, status, from.Get());
  return goOn;
}

void VSelectSocket::ReportRead(const Request& request, SocketStatus status,
                               IInternetAddress* from) {
  if (const auto sink = sink_) Complete(*sink, request, status, from);
}

void VSelectSocket::Complete(ISocketSink& sink, const Request& read, SocketStatus status,
                             IInternetAddress* from) {
  if (!read.readFrom) {
    sink.OnRead(read.context, status, read.buffer.Get());
  } else if (const auto receiver = QueryFor<IReadFromSocketSink>(&sink)) {
    receiver->OnReadFrom(read.context, status, read.buffer.Get(), from);
  }
}

// ---- Writing. ----

void VSelectSocket::Write(void* context, IBuffer* buffer) {
  AddWrite({context, VUnknownPointer<IBuffer>::Retain(buffer), {}, false});
}

void VSelectSocket::WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) {
  AddWrite({context, VUnknownPointer<IBuffer>::Retain(buffer), AddressPointer::Retain(to), false});
}

void VSelectSocket::AddWrite(Request request) {
  if (closed_) {
    return FailLater([=](ISocketSink& sink) {
      sink.OnWrite(request.context, msg::SocketClosed, request.buffer.Get(), 0);
    });
  }
  writes_.push_back(std::move(request));
  SetWriteInterest(true);
}

void VSelectSocket::OnCanWrite(int) {
  const auto self = VUnknownPointer<VSelectSocket>::Retain(this);
  if (connecting_ && !FinishConnecting()) return;
  for (int left = kRequestsPerTurn; left > 0 && !writes_.empty(); --left) {
    if (!WriteNext()) break;
  }
  if (writes_.empty()) SetWriteInterest(false);
}

// Whether the next write may get through too.
bool VSelectSocket::WriteNext() {
  const Request& first = writes_.front();
  const size_t length = first.buffer->GetDataLength();
  const sockaddr* to = nullptr;
  socklen_t toSize = 0;
  if (first.to) first.to->GetSockAddr(&to, &toSize);
  const ssize_t sent =
      sendto(descriptor_, static_cast<const char*>(first.buffer->GetData()) + bytesSent_,
             length - bytesSent_, MSG_NOSIGNAL, to, toSize);
  const SocketStatus status = Outcome(sent);
  if (MustComeAgain(status)) return false;
  if (status == 0) {
    bytesSent_ += static_cast<uint64_t>(sent);
    if (bytesSent_ < length) return false;
  }

  const Request request = std::move(writes_.front());
  writes_.pop_front();
  ReportWrite(request, status, std::exchange(bytesSent_, 0));
  return status == 0;
}

void VSelectSocket::ReportWrite(const Request& request, SocketStatus status, uint64_t bytes) {
  if (const auto sink = sink_) sink->OnWrite(request.context, status, request.buffer.Get(), bytes);
}

// ---- The descriptor's settings. ----

SocketStatus VSelectSocket::Shutdown(int how) {
  return Outcome(shutdown(descriptor_, how));
}

SocketStatus VSelectSocket::SetInheritable(bool inheritable) {
  return Outcome(fcntl(descriptor_, F_SETFD, inheritable ? 0 : FD_CLOEXEC));
}

SocketStatus VSelectSocket::SetOption(int option, const void* value, socklen_t length, int level) {
  if (level == SOL_SOCKET && option == SO_SNDBUF) {
    if (length != sizeof(int)) return EFAULT;
    if (*static_cast<const int*>(value) == 0) return 0;  // the system's choice
  }
  return Outcome(setsockopt(descriptor_, level, option, value, length));
}

SocketStatus VSelectSocket::GetOption(int option, void* value, socklen_t* length, int level) {
  return Outcome(getsockopt(descriptor_, level, option, value, length));
}

using GetName = int (*)(int descriptor, sockaddr* name, socklen_t* size);

static SocketStatus GetAddress(GetName getName, int descriptor, IInternetAddress** out) {
  sockaddr_storage name;
  socklen_t size = sizeof name;
  if (getName(descriptor, reinterpret_cast<sockaddr*>(&name), &size) == -1) return Outcome(-1);
  *out = UnmapIPv4(CreateInternetAddress(reinterpret_cast<sockaddr*>(&name), size)).Detach();
  return *out ? 0 : msg::AddressTypeNotSupported;
}

SocketStatus VSelectSocket::GetPeerAddress(IInternetAddress** out) {
  return GetAddress(getpeername, descriptor_, out);
}

SocketStatus VSelectSocket::GetLocalAddress(IInternetAddress** out) {
  return GetAddress(getsockname, descriptor_, out);
}

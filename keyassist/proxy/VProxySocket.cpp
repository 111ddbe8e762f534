#include "keyassist/proxy/VProxySocket.h"

#include "Library/VUtils/net/VSocketDpc.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "keyassist/proxy/ProxyMessages.h"

using ProxyPointer = VUnknownPointer<VProxySocket>;

VProxySocket::VProxySocket(const Route& route)
    : settings_(route.settings),
      inner_(route.inner),
      dispatcher_(VUnknownPointer<IDeferredProcedureDispatcher>::Retain(route.dispatcher)) {
  inner_->SetSink(this);
}

void VProxySocket::Close() {
  const auto self = ProxyPointer::Retain(this);
  if (const SocketPointer inner = std::move(inner_)) inner->Close();
  sink_.Release();
  listenSink_.Release();
}

// ---- The exchange. ----

void VProxySocket::Connect(void* context, IInternetAddress* address) {
  const VString host = address->ToNarrowString(/*withPort=*/false);
  ConnectByName(context, host.c_str(), address->GetPort(), nullptr);
}

void VProxySocket::ConnectToHost(void* context, const char* host, uint16_t port,
                                 IHostnameResolverSink* observer) {
  ConnectByName(context, host, port, observer);
}

void VProxySocket::ConnectByName(void* context, const char* host, uint16_t port,
                                 IHostnameResolverSink*) {
  context_ = context;
  state_ = State::Exchanging;
  SocketStatus status = inner_ ? CheckConfiguration() : EBADF;
  if (status == 0) status = SetTarget(host, port);
  if (status == 0) {
    return inner_->ConnectByName(nullptr, settings_.host.c_str(), settings_.port, nullptr);
  }
  dispatcher_->QueueCall(
      [self = ProxyPointer::Retain(this), status] { self->EndExchange(status); });
}

void VProxySocket::Send(std::string_view bytes) {
  if (!inner_) return EndExchange(EBADF);
  const auto buffer = MakeObject<VBasicBuffer>(bytes.data(), bytes.size(), /*secure=*/true);
  inner_->Write(nullptr, buffer.Get());
}

void VProxySocket::Receive() {
  constexpr size_t kReadSize = 1024;
  if (!inner_) return EndExchange(EBADF);
  inner_->Read(nullptr, MakeObject<VBasicBuffer>(kReadSize).Get());
}

void VProxySocket::EndExchange(SocketStatus status) {
  if (state_ != State::Exchanging) return;
  state_ = status == 0 ? State::Established : State::Idle;
  ReportOutcome(status);
}

void VProxySocket::ReportOutcome(SocketStatus status) {
  if (const auto sink = sink_) sink->OnConnect(context_, status);
}

// ---- What the inner socket reports. ----

void VProxySocket::OnConnect(void*, SocketStatus status) {
  const auto self = ProxyPointer::Retain(this);
  OnProxyConnected(status);
}

void VProxySocket::OnRead(void* context, SocketStatus status, IBuffer* buffer) {
  const auto self = ProxyPointer::Retain(this);
  if (state_ == State::Established) {
    if (const auto sink = sink_) sink->OnRead(context, status, buffer);
    return;
  }
  if (status != 0) return EndExchange(status);
  if (buffer->GetDataLength() == 0) return EndExchange(msg::ProxyConnectFailed);
  received_.append(static_cast<const char*>(buffer->GetData()), buffer->GetDataLength());
  ProcessReceived();
}

void VProxySocket::OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) {
  const auto self = ProxyPointer::Retain(this);
  if (state_ != State::Established) return OnSent(status);
  if (const auto sink = sink_) sink->OnWrite(context, status, buffer, bytes);
}

// ---- The tunnel. ----

template <class Dpc>
void VProxySocket::Defer(void* context, SocketStatus status, IBuffer* buffer) {
  QueueSocketDpc<Dpc>(dispatcher_.Get(), sink_.Get(), context, status, buffer);
}

void VProxySocket::Read(void* context, IBuffer* buffer) {
  if (IsOpen() && received_.empty()) return inner_->Read(context, buffer);
  const size_t size =
      IsOpen() ? received_.copy(static_cast<char*>(buffer->GetData()), buffer->GetCapacity()) : 0;
  received_.erase(0, size);
  buffer->SetDataLength(size);
  Defer<VOnReadSocketDpc>(context, IsOpen() ? 0 : msg::ProxyNotConnected, buffer);
}

void VProxySocket::Write(void* context, IBuffer* buffer) {
  if (IsOpen()) return inner_->Write(context, buffer);
  Defer<VOnWriteSocketDpc>(context, msg::ProxyNotConnected, buffer);
}

void VProxySocket::WriteTo(void* context, IInternetAddress*, IBuffer* buffer) {
  Defer<VOnWriteSocketDpc>(context, EOPNOTSUPP, buffer);
}

void VProxySocket::ReadFrom(void* context, IBuffer* buffer) {
  Defer<VOnReadFromSocketDpc>(context, EOPNOTSUPP, buffer);
}

void VProxySocket::Accept(void* context) {
  if (const auto sink = listenSink_) sink->OnAccept(context, EOPNOTSUPP, nullptr, nullptr, nullptr);
}

SocketStatus VProxySocket::Shutdown(int how) {
  return inner_ ? inner_->Shutdown(how) : EBADF;
}

SocketStatus VProxySocket::SetInheritable(bool inheritable) {
  return inner_ ? inner_->SetInheritable(inheritable) : EBADF;
}

SocketStatus VProxySocket::SetOption(int option, const void* value, socklen_t length, int level) {
  return inner_ ? inner_->SetOption(option, value, length, level) : EBADF;
}

SocketStatus VProxySocket::GetOption(int option, void* value, socklen_t* length, int level) {
  return inner_ ? inner_->GetOption(option, value, length, level) : EBADF;
}

SocketStatus VProxySocket::GetPeerAddress(IInternetAddress** out) {
  *out = nullptr;
  return msg::PeerHiddenByProxy;
}

SocketStatus VProxySocket::GetLocalAddress(IInternetAddress** out) {
  return inner_ ? inner_->GetLocalAddress(out) : EBADF;
}

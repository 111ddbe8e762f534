#pragma once

#include <algorithm>
#include <optional>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/IWrapperSocket.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/IPacketPump.h"
#include "ssh/transport/ReceiveBuffer.h"
#include "ssh/transport/RemoteHostName.h"
#include "ssh/transport/Service.h"

namespace SSH2 {

// The size and number of a transport's buffers in one direction.
struct TransportBuffers {
  static constexpr size_t kSmallest = 256, kLargest = 16 << 20;
  static constexpr unsigned kMost = 1024;

  // The value that an owner's wish leads to. A wish of 0 stands for this object's own value.
  size_t LimitSize(size_t bytes) const {
    return bytes == 0 ? size : std::clamp(bytes, kSmallest, kLargest);
  }
  unsigned LimitCount(unsigned wish) const { return wish == 0 ? count : std::min(wish, kMost); }

  size_t size;
  unsigned count;
};

// What the transports of SSH-1 and SSH-2 have in common: the socket and the bytes received from it,
// the objects that they work with, traces, and the reason of the end.
//
// `Faces` joins the version's ITransport and IPacketPump with ISocketSink and
// IHostnameResolverSink.
template <class Faces>
class TransportBase : public VUnknown<Faces> {
 public:
  // ---- ITransport. ----
  IPacketPump& GetPacketPump() override { return *this; }
  void SetIdentification(const char* text) override { localLine_ = text; }
  size_t SetReadBufferSize(size_t bytes) override {
    return readBuffers_.size = readDefaults_.LimitSize(bytes);
  }
  unsigned SetReadBufferCount(unsigned count) override {
    return readBuffers_.count = readDefaults_.LimitCount(count);
  }
  void WrapSocket(IWrapperSocket* wrapper) override {
    ISocket* socket = socket_.Detach();
    if (socket) wrapper->Wrap(&socket, this);
    socket_ = SocketPointer(socket);
  }

  bool GetRemoteFQDN(IHostnameResolverSink* sink, void* context, VString& name) override {
    auto* const dispatcher = config_ ? config_->GetLookupDispatcher() : nullptr;
    return remoteHostName_.Get(socket_.Get(), this, sink, context, dispatcher, name);
  }
  SocketStatus GetRemoteAddress(IInternetAddress** out) override {
    return socket_ ? socket_->GetPeerAddress(out) : ENOTCONN;
  }
  SocketStatus GetLocalAddress(IInternetAddress** out) override {
    return socket_ ? socket_->GetLocalAddress(out) : ENOTCONN;
  }
  uint64_t GetBytesSent() const override { return bytesSent_; }
  uint64_t GetBytesReceived() const override { return bytesReceived_; }

  // ---- IPacketPump. ----
  ITransport& GetTransport() override { return *this; }
  VUnknownPointer<Service> GetService() const override { return service_; }
  // Sink and configuration are null once the transport is closed.
  ITransportSink* GetSink() const override { return sink_.Get(); }
  ITransportConfig* GetConfig() const override { return config_.Get(); }
  int GetDebugLevel() const override { return sink_ ? sink_->GetDebugLevel() : 0; }
  void Output(int level, const VUnicodeString& text) override {
    const auto sink = sink_;
    if (!sink || sink->GetDebugLevel() < level || sink->OnDebugText(text, level, kLocal)) return;
    OutputLine(level, text);
  }
  void OutputLine(int level, const VUnicodeString& text) override {
    const auto sink = sink_;
    if (sink) sink->OnReportMessage(VReportMessageParams(msg::TraceText).With(text), level, kLocal);
  }

 protected:
  explicit TransportBase(TransportBuffers readDefaults)
      : readDefaults_(readDefaults), readBuffers_(readDefaults) {}

  void Attach(ISocket* socket, ITransportSink* sink, ITransportConfig* config) {
    const auto [size, count] = readBuffers_;
    received_.emplace(size, std::min(size * count, TransportBuffers::kLargest));
    sink_ = sink;
    config_ = config;
    socket_ = socket;
    socket->SetSink(this);
  }

  // The socket's way to say that there is nothing left to read from or write to.
  static bool IsGone(SocketStatus status) {
    return status == msg::SocketClosed || status == msg::OperationAborted;
  }

  // Only the first call counts.
  void NoteEnd(CloseInitiator initiator, const VReportMessageParams& reason) {
    if (closeInitiator_ != CloseInitiator::Nobody) return;
    closeInitiator_ = initiator;
    closeReason_ = reason;
  }

  VReportMessageParams DescribeTotals() const {
    VReportMessageParams totals(msg::ConnectionTotals);
    const uint64_t seconds = VGetElapsedSince(connectTime_) / kFileTimeSecond;
    for (const uint64_t number : {seconds, bytesSent_, bytesReceived_}) {
      totals.AddFormattedInsert(L"%1!I64u!", number);
    }
    return totals;
  }

  VUnknownPointer<ITransportSink> sink_;
  VUnknownPointer<ITransportConfig> config_;
  SocketPointer socket_;
  VUnknownPointer<Service> service_;
  VString localLine_, remoteLine_;  // identifications
  std::optional<ReceiveBuffer> received_;
  bool isUnreadable_ = false;  // a packet was damaged: all further input is dropped

  CloseInitiator closeInitiator_ = CloseInitiator::Nobody;
  VReportMessageParams closeReason_;  // of the first DISCONNECT, ours or the peer's
  VFileTime connectTime_ = VGetMonotonicTime();
  uint64_t bytesSent_ = 0;
  uint64_t bytesReceived_ = 0;

 private:
  void OnResolved(void*, const IReportMessageParams* status,
                  const HostnameResolution* result) override {
    remoteHostName_.OnResolved(status, result);
  }

  const TransportBuffers readDefaults_;
  TransportBuffers readBuffers_;
  RemoteHostName remoteHostName_{*this};
};

}  // namespace SSH2

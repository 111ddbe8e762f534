#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"

struct CallerFaces : ISocketSink, IListenSocketSink, IBindSocketSink {};

// Keeps what a socket reports.
class Caller final : public VUnknown<CallerFaces> {
 public:
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    if (id != IBindSocketSink::kInterfaceId) return kNoSuchInterface;
    AddRef();
    *out = static_cast<IBindSocketSink*>(this);
    return 0;
  }
  void OnConnect(void*, SocketStatus status) override { outcomes.push_back(status); }
  void OnBind(void*, SocketStatus status) override { outcomes.push_back(status); }
  void OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override {
    outcomes.push_back(status);
    accepted = socket;
    if (status == 0) data = local->ToNarrowString(true) + " " + peer->ToNarrowString(true);
  }
  void OnRead(void*, SocketStatus status, IBuffer* buffer) override {
    reads.push_back(status);
    data.append(static_cast<char*>(buffer->GetData()), buffer->GetDataLength());
  }
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t) override {
    writes.push_back(status);
  }

  std::vector<SocketStatus> outcomes;  // of connects, binds and accepts
  std::vector<SocketStatus> reads, writes;
  SocketPointer accepted;
  std::string data;
};

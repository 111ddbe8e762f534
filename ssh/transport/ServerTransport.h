#pragma once

#include "Library/VUtils/loop/VTimerQueue.h"
#include "ssh/transport/Transport.h"

namespace SSH2 {

// The side that accepted the connection: it offers its host keys and waits for the log-in.
class ServerTransport final : public Transport, public ITimer {
 public:
  explicit ServerTransport(bool loopCheck) : Transport(loopCheck) {}

  // The timer counts on the same references.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return Transport::QueryInterface(id, out);
  }
  int64_t AddRef() override { return Transport::AddRef(); }
  int64_t Release() override { return Transport::Release(); }

  bool IsServer() const override { return true; }
  void Start(ISocket* socket, ITransportSink* sink, ITransportConfig* config) override;
  void SetClientObject(IUnknown*) override {}
  IUnknown* GetClientObject() const override { return nullptr; }
  void SetClientFlag() override {}

  VString GetHostKeyList() override;
  void OnFirstKeysSent() override;
  void VerifyHostKey(const PublicKey&) override {}

 private:
  bool OnPreIdentificationLine(const VString&) override { return false; }
  bool AcceptsServiceAccept(const VString&) override { return false; }
  void OnDisconnecting() override;
  void OnDisconnectSent() override;
  void OnTimer(IUnknown*, void*) override { CloseTransport(false, VReportMessageParams()); }
  void CloseTransport(bool force, VReportMessageParams error) override;
  void SendExtInfo();

  VTimerQueue::TimerEntry* closeTimer_ = nullptr;  // from our DISCONNECT on
};

}  // namespace SSH2

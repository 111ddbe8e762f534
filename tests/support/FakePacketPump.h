#pragma once

#include <cstdlib>
#include <deque>
#include <utility>
#include <vector>

#include "ssh/transport/IPacketPump.h"
#include "ssh/transport/Service.h"

namespace SSH2 {

// A transport without a connection, for the services and methods above it. A test overrides what it
// is about.
class FakePacketPump : public IPacketPump {
 public:
  // Writes what the transport couldn't while it was stuck.
  void Unstick() {
    isStuck = false;
    Pump();
  }

  bool isStuck = false;

  // IPacketPump
  using IPacketPump::SendPacket;
  void SendPacket(ISSHPacket* packet) override {
    waiting_.push_back(PacketPointer::Retain(packet));
    Pump();
  }
  void HoldOutput() override {}
  void ReleaseOutput() override {}
  void CloseQuietly() override {}
  ITransport& GetTransport() override { abort(); }
  VUnknownPointer<Service> GetService() const override { return {}; }
  void SetService(Service*) override {}
  void StartDelayedCompression() override {}
  SSHPacket::Bytes GetSessionId() const override { return {}; }
  ITransportSink* GetSink() const override { return nullptr; }
  ITransportConfig* GetConfig() const override { return nullptr; }
  IUnknown* GetClientObject() const override { return nullptr; }
  void SetClientFlag() override {}
  uint32_t GetCapabilities() const override { return kDefault; }
  int GetDebugLevel() const override { return 0; }
  void Output(int, const VUnicodeString&) override {}

 private:
  virtual void OnMessage(SSHPacket::Bytes) {}  // one that goes to the peer

  // A packet that is sent while another one goes out waits for its turn.
  void Pump() {
    if (std::exchange(isPumping_, true)) return;
    while (!isStuck && !waiting_.empty()) {
      const PacketPointer packet = std::move(waiting_.front());
      waiting_.pop_front();
      Write(*packet);
    }
    isPumping_ = false;
  }
  void Write(ISSHPacket& packet) {
    packet.Trace(9, L"", *this);
    std::vector<uint8_t> payload(packet.Prepare());
    packet.CopyPayload(payload.data());
    OnMessage(payload);
    packet.Send();
  }

  std::deque<PacketPointer> waiting_;
  bool isPumping_ = false;
};

}  // namespace SSH2

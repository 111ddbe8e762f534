#pragma once

#include <deque>

#include "ssh/transport/IKexMethod.h"
#include "tests/support/FakePacketPump.h"

namespace SSH2 {

// One side's transport as a key exchange sees it: remembers what the method asked for.
class ToyTransport final : public IKexTransport, public FakePacketPump {
 public:
  explicit ToyTransport(bool isServer) : isServer_(isServer) {}

  std::deque<SSHPacketPointer> sent;
  uint32_t error = 0;  // of a disconnection
  bool gotInvalidPacket = false, isReady = false, sentNewKeys = false;
  const PublicKey* hostKey = nullptr;  // to be verified
  uint32_t capabilities = kDefault;
  ITransportSink* sink = nullptr;

  // IKexTransport
  bool IsServer() const override { return isServer_; }
  void QueueTransportPacket(SSHPacketPointer packet) override { sent.push_back(packet); }
  void ReadyForNewKeys() override { isReady = true; }
  void SendNewKeys() override { sentNewKeys = true; }
  void OnKexFilterComplete(const char*, bool) override {}
  void VerifyHostKey(const PublicKey& key) override { hostKey = &key; }
  IPacketPump& GetPacketPump() override { return *this; }

  // IPacketPump
  void Disconnect(DisconnectReason reason, const VReportMessageParams&,
                  const VReportMessageParams& localError, bool) override {
    if (reason == DisconnectReason::KeyExchangeFailed) error = localError.GetMessageId();
  }
  void OnInvalidPacket(const SSHPacket&) override { gotInvalidPacket = true; }
  uint32_t GetCapabilities() const override { return capabilities; }
  ITransportSink* GetSink() const override { return sink; }

 private:
  const bool isServer_;
};

// A server and a client that run one method with each other.
struct KexPair {
  explicit KexPair(const char* name)
      : serverMethod(CreateKexMethod(name, server)), clientMethod(CreateKexMethod(name, client)) {}

  void Start(const char* hostKeyAlgorithm) { Start(hostKeyAlgorithm, hostKeyAlgorithm); }
  void Start(const char* serverHostKeyAlgorithm, const char* clientHostKeyAlgorithm) {
    IKexMethod::Preamble preamble = {"SSH-2.0-Client", "SSH-2.0-Server", {20, 1}, {20, 2}, ""};
    preamble.hostKeyAlgorithm = serverHostKeyAlgorithm;
    serverMethod->Start(preamble);
    preamble.hostKeyAlgorithm = clientHostKeyAlgorithm;
    clientMethod->Start(preamble);
  }

  // Carries packets until neither side sends any more.
  void Run() {
    while (Deliver(client, *serverMethod) || Deliver(server, *clientMethod)) {
    }
  }
  static bool Deliver(ToyTransport& from, IKexMethod& to) {
    if (from.sent.empty()) return false;
    const SSHPacketPointer packet = std::move(from.sent.front());
    from.sent.pop_front();
    return to.OnPacket(*packet);
  }

  ToyTransport server{true}, client{false};
  KexMethodPointer serverMethod, clientMethod;
};

}  // namespace SSH2

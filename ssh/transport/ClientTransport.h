#pragma once

#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/ISmartCardSink.h"
#include "ssh/transport/Transport.h"

namespace SSH2 {

class HostKeyQuestion;

// The side that connects: it makes sure of the server's host key and asks for the log-in.
class ClientTransport final : public Transport, public ISmartCardSink {
 public:
  ClientTransport() : Transport(/*loopCheck=*/false) {}

  // References to the ISmartCardSink count as references to this object.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return Transport::QueryInterface(id, out);
  }
  int64_t AddRef() override { return Transport::AddRef(); }
  int64_t Release() override { return Transport::Release(); }

  void Start(ISocket* socket, ITransportSink* sink, ITransportConfig* config) override;
  bool IsServer() const override { return false; }
  void SetClientObject(IUnknown* object) override { clientObject_ = object; }
  IUnknown* GetClientObject() const override { return clientObject_.Get(); }
  VString GetHostKeyList() override;
  void OnFirstKeys() override;
  void VerifyHostKey(const PublicKey& key) override;
  void SetClientFlag() override { usesSmartCard_ = true; }
  void OnSmartCardEvent() override;  // no program calls this yet

  // The answers to VerifyHostKey.
  void OnHostKeyAccepted();
  void OnHostKeyRejected(uint32_t message);

 private:
  bool OnPreIdentificationLine(const VString& line) override;
  bool AcceptsServiceAccept(const VString& name) override;
  void CloseTransport(bool force, VReportMessageParams error) override;

  IHostKeyVerifier* GetVerifier() const;
  IHostKeyVerifier::Host GetHost();

  VUnknownPointer<IUnknown> clientObject_;
  bool usesSmartCard_ = false;
  int preIdentificationLines_ = 0;
  VString hostKeyList_;  // kept, so that later key exchanges show the same key
  bool isServiceRequested_ = false;
  std::vector<uint8_t> shownKey_;  // the server's key that was asked about
  bool isKeyAccepted_ = false;
  VUnknownPointer<HostKeyQuestion> question_;  // while it is open
};

}  // namespace SSH2

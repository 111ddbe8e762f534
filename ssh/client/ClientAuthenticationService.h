#pragma once

#include <vector>

#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/transport/Service.h"

namespace SSH2 {

class Authenticator;

// The client's side of "ssh-userauth" (RFC 4252). It asks the server for its methods and tries
// those that the owner wants, in the owner's order, one Authenticator at a time. After the log-in
// the connection service takes its place.
class ClientAuthenticationService final : public Service, public IAuthenticator {
 public:
  ClientAuthenticationService(IPacketPump& pump, IAuthenticatorUI* ui);
  ~ClientAuthenticationService() override;

  // Both bases count the same references.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return Service::QueryInterface(id, out);
  }
  int64_t AddRef() override { return Service::AddRef(); }
  int64_t Release() override { return Service::Release(); }

  // Service
  void Start() override;
  bool OnPacket(SSHPacket& packet) override;
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams& error) override;

  // IAuthenticator
  void Begin(const wchar_t* user) override;
  void NextMethod() override;
  void RestartMethods() override;
  void Cancel() override;

  // ---- For the methods. ----
  IPacketPump& GetPacketPump() const { return pump_; }
  bool IsCurrent(const Authenticator* method) const { return method_.Get() == method; }
  // By the server's last answer; an empty list rules nothing out.
  bool MayContinueWith(std::string_view method) const;
  const VString& GetServerMethodList() const { return serverMethods_; }

 private:
  void OnFailure(SSHPacket& packet);
  void OnSuccess();
  void OnBanner(SSHPacket& packet);

  void PickMethod();
  void StartMethod(const VString& name, IMethodUI& methodUI);
  bool FinishMethod();
  void DropMethod();
  void Disconnect(DisconnectReason reason, uint32_t message);

  // Owns the pump, which must last as long as a UI holds the service.
  const TransportPointer transport_;
  IPacketPump& pump_;
  VUnknownPointer<IAuthenticatorUI> ui_;  // until the log-in is over, either way
  VUnknownPointer<Authenticator> method_;
  VString methodName_;
  std::optional<std::vector<VString>> clientMethods_;  // those not given up, once they are read
  VString serverMethods_ = "password,publickey,gssapi-with-mic,gssapi";  // until it answers
  bool usedSmartCard_ = false;
};

}  // namespace SSH2

#pragma once

#include <deque>

#include "keyassist/ssh1/transport/IPacketPump.h"
#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/transport/Service.h"

namespace SSH1 {

class Authenticator;

// The log-in of SSH-1, with the UIs of SSH-2. It names the user, then tries the owner's methods
// in order, whatever the server says it has. Then the connection service takes its place.
class AuthenticationService final : public SSH2::Service, public SSH2::IAuthenticator {
 public:
  AuthenticationService(IPacketPump& pump, SSH2::IAuthenticatorUI& ui);
  ~AuthenticationService() override;

  // Both bases share one reference count.
  int64_t AddRef() override { return Service::AddRef(); }
  int64_t Release() override { return Service::Release(); }
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return Service::QueryInterface(id, out);
  }

  // IAuthenticator
  void Begin(const wchar_t* user) override;
  void NextMethod() override;
  void RestartMethods() override;
  void Cancel() override;

  // Service
  void Start() override;
  bool OnPacket(SSHPacket& packet) override;
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams& error) override;

  // ---- For the methods. ----
  IPacketPump& GetPacketPump() const { return pump_; }
  bool IsCurrent(const Authenticator* method) const { return method_.Get() == method; }

 private:
  using Self = VUnknownPointer<AuthenticationService>;

  void ReadMethods();
  void TryNextMethod();
  VUnknownPointer<Authenticator> DropMethod();
  void OnSuccess();

  const SSH2::TransportPointer transport_;  // keeps `pump_` alive while a UI holds the service
  IPacketPump& pump_;
  VUnknownPointer<SSH2::IAuthenticatorUI> ui_;  // until the log-in is over, either way
  std::deque<VString> untried_;
  VUnknownPointer<Authenticator> method_;
};

}  // namespace SSH1

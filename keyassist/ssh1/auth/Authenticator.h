#pragma once

#include "keyassist/ssh1/auth/AuthenticationService.h"

namespace SSH1 {

// One method of logging in, as the service drives it. It lasts as long as its UI holds it, but
// acts only while it is the service's current one.
class Authenticator : public IUnknown {
 public:
  virtual SSH2::IMethodUI& GetUI() const = 0;
  virtual void Start() = 0;
  // False for a packet that isn't this method's. Throws SSHPacketError.
  virtual bool OnPacket(SSHPacket&) { return false; }
  virtual void OnFailure() = 0;  // the server refused the last request
  virtual void OnDropped() {}    // it is no longer current
};

// An authenticator with its UI. The UI steers it by the interface `ForUI`.
template <class MethodUI, class ForUI, class... Others>
class AuthenticatorWith : public Authenticator, public ForUI, public Others... {
 public:
  using UI = MethodUI;

  AuthenticatorWith(AuthenticationService& service, UI& ui)
      : service_(VUnknownPointer<AuthenticationService>::Retain(&service)),
        ui_(VUnknownPointer<UI>::Retain(&ui)) {}

  UI& GetUI() const override { return *ui_; }
  void Begin(const wchar_t*) override {}
  void NextMethod() override { Forward(&AuthenticationService::NextMethod); }
  void RestartMethods() override { Forward(&AuthenticationService::RestartMethods); }
  void Cancel() override { Forward(&AuthenticationService::Cancel); }

 protected:
  IPacketPump& GetPacketPump() const { return service_->GetPacketPump(); }
  bool IsCurrent() const { return service_->IsCurrent(this); }
  void Send(const SSHPacketPointer& packet) const {
    if (IsCurrent()) GetPacketPump().SendPacket(packet);
  }
  template <class... Arguments>
  void Trace(const wchar_t* format, const Arguments&... arguments) const {
    GetPacketPump().Trace(SSH2::kLevelEvents, format, arguments...);
  }

 private:
  void Forward(void (AuthenticationService::*call)()) const {
    const auto service = service_;
    if (IsCurrent()) ((*service).*call)();
  }

  const VUnknownPointer<AuthenticationService> service_;
  const VUnknownPointer<UI> ui_;
};

}  // namespace SSH1

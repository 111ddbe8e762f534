#pragma once

#include "ssh/client/ClientAuthenticationService.h"

namespace SSH2 {

// One attempt at one method of logging in, as the service drives it. It lasts as long as its UI
// holds it, but acts only while it is the service's current one.
class Authenticator : public IUnknown {
 public:
  explicit Authenticator(ClientAuthenticationService& service)
      : service_(VUnknownPointer<ClientAuthenticationService>::Retain(&service)) {}

  virtual IMethodUI& GetUI() const = 0;
  virtual void Start() = 0;
  // A message that isn't the service's own. False: nor is it this method's. Throws SSHPacketError.
  virtual bool HandlePacket(SSHPacket& packet) = 0;
  virtual void OnFailure() = 0;  // the server refused the last request
  virtual bool UsedSmartCard() const { return false; }
  virtual void OnDropped() {}   // it is no longer current, for whatever reason
  virtual void OnFinished() {}  // after OnDropped, if the server accepted it

 protected:
  ClientAuthenticationService& GetService() const { return *service_; }
  IPacketPump& GetPacketPump() const { return service_->GetPacketPump(); }
  bool IsCurrent() const { return service_->IsCurrent(this); }

 private:
  const VUnknownPointer<ClientAuthenticationService> service_;
};

// An authenticator with the interface by which its UI steers it, and further ones.
template <class ForUI, class... Others>
class AuthenticatorWith : public Authenticator, public ForUI, public Others... {
 public:
  using Authenticator::Authenticator;

  void NextMethod() override {
    if (IsCurrent()) GetService().NextMethod();
  }
  void RestartMethods() override {
    if (IsCurrent()) GetService().RestartMethods();
  }
  void Cancel() override {
    if (IsCurrent()) GetService().Cancel();
  }
};

// What every USERAUTH_REQUEST begins with, after its number. Without `peer` the name is UTF-8.
inline void PutRequestStart(SSHPacket& request, const wchar_t* user, const char* method,
                            const IRemoteCapabilities* peer) {
  request.PutUTF8String(user, peer);
  request.PutString("ssh-connection");
  request.PutString(method);
}

}  // namespace SSH2

#include "ssh/client/ClientLogin.h"

#include "ssh/client/ClientAuthenticationService.h"
#include "ssh/client/hostkeys/HostKeyVerifier.h"

namespace SSH2 {

namespace {

// For ITransport::SetClientObject: checks the host key, and keeps the UI for the log-in.
class ClientObject final : public VUnknown<IUnknown>, public HostKeyVerifier {
 public:
  ClientObject(IPacketPump& pump, IAuthenticatorUI* ui)
      : HostKeyVerifier(pump), ui_(VUnknownPointer<IAuthenticatorUI>::Retain(ui)) {}

  IAuthenticatorUI* GetAuthenticatorUI() const { return ui_.Get(); }

 private:
  VUnknownPointer<IHostKeyUI> CreateHostKeyUI() override { return ui_->CreateHostKeyUI(); }

  const VUnknownPointer<IAuthenticatorUI> ui_;
};

// The transport keeps its factories after it is closed, so this factory must not hold the
// IAuthenticatorUI.
VUnknownPointer<Service> CreateAuthenticationService(IPacketPump& pump) {
  IAuthenticatorUI* ui = GetAuthenticatorUI(pump);
  if (!ui) return {};
  return MakeObject<ClientAuthenticationService>(pump, ui);
}

}  // namespace

IAuthenticatorUI* GetAuthenticatorUI(const IPacketPump& pump) {
  const auto* client = dynamic_cast<ClientObject*>(pump.GetClientObject());
  return client ? client->GetAuthenticatorUI() : nullptr;
}

void SetAuthenticatorUI(ITransport& transport, IAuthenticatorUI* ui) {
  transport.SetClientObject(MakeObject<ClientObject>(transport.GetPacketPump(), ui).Get());
  transport.RegisterService("ssh-userauth", CreateAuthenticationService);
}

}  // namespace SSH2

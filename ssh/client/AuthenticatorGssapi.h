#pragma once

#include "ssh/client/Authenticator.h"
#include "ssh/client/IGssapiUI.h"
#include "ssh/gssapi/GssapiLogin.h"

namespace SSH2 {

// The method "gssapi-with-mic" (RFC 4462), or its forerunner "gssapi". It offers the mechanisms
// that yield a first token, and goes on with the one that the server picks.
class AuthenticatorGssapi final
    : public VUnknown<AuthenticatorWith<IAuthenticator, IHostnameResolverSink>> {
 public:
  AuthenticatorGssapi(ClientAuthenticationService& service, IGssapiUI* ui)
      : VUnknown(service), ui_(VUnknownPointer<IGssapiUI>::Retain(ui)) {}

  // Authenticator
  IMethodUI& GetUI() const override { return *ui_; }
  void Start() override;
  bool HandlePacket(SSHPacket& packet) override;
  void OnFailure() override;

  // IAuthenticator
  void Begin(const wchar_t* user) override;

 private:
  struct Candidate {
    GssapiContextPointer context;
    VGssapiUserContext::Token firstToken;
  };

  void OnResolved(void*, const IReportMessageParams*, const HostnameResolution*) override;

  void TryMechanism(const VString& mechanism, const VUnicodeString& target);
  void TraceMechanism(const VString& mechanism, const wchar_t* text) const;
  void OnResponse(SSHPacket& packet);
  void OnToken(SSHPacket& packet);
  void Finish();

  const VUnknownPointer<IGssapiUI> ui_;
  bool hasMic_ = false;
  std::vector<Candidate> candidates_;  // until the server has chosen
  GssapiContextPointer context_;       // the chosen one
  SSHPacket micData_;
  VReportMessageParams serverError_;  // from an error token, which a FAILURE follows
};

// A request by the method "gssapi-keyex"; null unless a GSSAPI key exchange has left its context.
SSHPacketPointer MakeGssapiKeyexRequest(IPacketPump& pump, const wchar_t* user);

}  // namespace SSH2

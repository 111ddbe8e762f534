#pragma once

#include "ssh/client/ClientAuthenticationService.h"
#include "ssh/client/IKeyboardInteractiveUI.h"
#include "ssh/client/IPasswordUI.h"
#include "ssh/client/IPublicKeyUI.h"
#include "tests/support/FakePacketPump.h"

namespace SSH2 {

struct ScriptedUserFaces : IAuthenticatorUI, IPasswordUI, IKeyboardInteractiveUI, IPublicKeyUI {};

// Tries each log-in method once, and keeps the failures that are reported.
struct ScriptedUser final : VUnknown<ScriptedUserFaces> {
  using Status = const VReportMessageParams&;

  VString GetAuthenticationMethods() override { return methods; }
  void OnAuthenticationStarted(IAuthenticator* service) override { service->Begin(L"ann"); }
  VUnknownPointer<IMethodUI> CreateMethodUI(const VString&) override {
    return VUnknownPointer<IPasswordUI>::Retain(this);
  }
  VUnknownPointer<IHostKeyUI> CreateHostKeyUI() override { return {}; }
  bool UseCache() override { return usesCache; }
  bool GetUserName(VUnicodeString& out) override { return out = L"ann", true; }

  void PromptForPassword(Status status, IAuthenticatorPassword* method) override {
    if (GoesOn(status, method)) method->SubmitPassword(L"ann", L"typed");
  }
  void PromptForPasswordChange(Status status, IAuthenticatorPassword* method,
                               const VUnicodeString& prompt) override {
    shown += prompt;
    if (GoesOn(status, method)) method->SubmitPasswordChange(L"ann", L"typed", L"new");
  }
  void OnStatus(Status status, IAuthenticatorKeyboardInteractive* method) override {
    if (GoesOn(status, method)) method->Begin(L"ann");
  }
  void ShowPrompts(const InteractiveRequest& request,
                   IAuthenticatorKeyboardInteractive* method) override {
    shown += request.name;
    VUnicodeString answer = L"typed";
    if (usesCache && !method->LookupCachedAnswer(L"host", L"ann", answer)) {
      method->SetAnswerToCache(answer.c_str());
    }
    method->SendResponses(std::vector(request.prompts.size(), answer));
  }
  void OnStatus(Status status, IAuthenticatorPublicKey* method) override {
    if (GoesOn(status, method)) method->Begin(L"ann");
  }
  bool OffersIdentities() override { return true; }
  void SelectIdentity(Status status, IAuthenticatorPublicKey* method) override {
    if (GoesOn(status, method)) method->UseKeyStore(identity.c_str());
  }
  void PromptForPassphrase(Status, const VUnicodeString&,
                           IAuthenticatorPublicKey* method) override {
    method->Cancel();
  }
  void ConfirmKeyWarning(Status warning, IAuthenticatorPublicKey* method) override {
    failures.push_back(warning.GetMessageId());
    method->ProceedWithKey();
  }

  bool GoesOn(Status status, IAuthenticator* method) {
    if (status == 0) return true;
    failures.push_back(status.GetMessageId());
    method->NextMethod();
    return false;
  }

  VString methods = "publickey,keyboard-interactive,password";
  VUnicodeString identity;
  bool usesCache = false;
  std::vector<uint32_t> failures;
  VUnicodeString shown;
};

// The log-in of a ScriptedUser, to a server that the test plays.
class ScriptedLogin : public FakePacketPump {
 public:
  ~ScriptedLogin() override {
    if (const auto last = std::move(service)) last->OnTransportClosed(VReportMessageParams());
  }

  void Start() {
    service = MakeObject<ClientAuthenticationService>(*this, user.Get());
    service->Start();
  }
  void Receive(SSHPacket::Bytes message) {
    SSHPacket packet = SSHPacket::View(message);
    try {
      packet.Skip(1);
      VUnknownPointer(service)->OnPacket(packet);
    } catch (const SSHPacketError&) {
      OnInvalidPacket(packet);
    }
  }

  using FakePacketPump::SendPacket;
  void SendPacket(ISSHPacket* packet) override {
    padding = packet->GetExtraPadding();
    FakePacketPump::SendPacket(packet);
  }
  void Disconnect(DisconnectReason reason, const VReportMessageParams&, const VReportMessageParams&,
                  bool) override {
    end = reason;
  }
  void OnInvalidPacket(const SSHPacket&) override { end = DisconnectReason::ProtocolError; }
  ITransport& GetTransport() override { return *transport_; }
  VUnknownPointer<Service> GetService() const override { return service; }
  void SetService(Service* next) override { service = next; }

  const VUnknownPointer<ScriptedUser> user = MakeObject<ScriptedUser>();
  VUnknownPointer<Service> service;
  std::string sent;  // the last message
  size_t padding = 0;
  std::optional<DisconnectReason> end;

 private:
  void OnMessage(SSHPacket::Bytes message) override { sent.assign(message.begin(), message.end()); }

  const TransportPointer transport_ = CreateClientTransport();
};

}  // namespace SSH2
